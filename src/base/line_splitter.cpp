/*
 * Passes a line that arrives whole straight on and gathers one that is split between calls in
 * `begun_`. Once that grows too long, its bytes go to drop() and `too_long_` stays set until the
 * line ends.
 */
#include "base/line_splitter.h"

namespace corvid {

void LineSplitter::add(std::string_view bytes) {
  for (size_t end; (end = bytes.find('\n')) != std::string_view::npos; bytes.remove_prefix(end + 1)) {
    const std::string_view rest = bytes.substr(0, end);
    if (begun_.empty()) {
      end_line(rest);
      continue;
    }
    begun_ += rest;
    end_line(std::exchange(begun_, {}));
  }
  if (too_long_) return drop(bytes);
  begun_ += bytes;
  // With a limit of 5, "abcde\r" has to be kept, as a "\n" may follow.
  if (begun_.size() > limit_ + 1) drop(std::exchange(begun_, {}));  // one more, which may be a "\r"
}

void LineSplitter::finish() {
  if (!begun_.empty() || too_long_) end_line(std::exchange(begun_, {}));
}

void LineSplitter::end_line(std::string_view line) {
  if (line.ends_with('\r')) line.remove_suffix(1);
  if (too_long_ || line.size() > limit_) {
    drop(line);
    too_long_ = false;
    on_dropped_();
  } else {
    on_line_(line);
  }
}

void LineSplitter::drop(std::string_view piece) {
  too_long_ = true;
  if (on_piece_) on_piece_(piece);
}

}  // namespace corvid
