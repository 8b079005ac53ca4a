/*
 * Cuts a file into lines within one buffer: next() looks for a line feed in what is held, and
 * calls read_more() until there is one or the file ends. begin_ and end_ are places in the file,
 * start_ is where begin_ lies in the buffer, so start_ and begin_ must advance together.
 */
#include "os/line_reader.h"

namespace corvid {

Result<size_t> LineReader::read_more() {
  const size_t held = end_ - begin_;
  // Grows only when a block wouldn't fit even after moving: 16384 bytes held and a block of 32768
  // make a capacity of 65536.
  if (held + block_ > capacity_) {
    capacity_ = 2 * held + block_;
    auto larger = std::make_unique_for_overwrite<char[]>(capacity_);
    if (held > 0) std::memcpy(larger.get(), buffer_.get() + start_, held);
    buffer_ = std::move(larger);
    start_ = 0;
  } else if (start_ + held + block_ > capacity_) {
    std::memmove(buffer_.get(), buffer_.get() + start_, held);
    start_ = 0;
  }
  const size_t count =
      TRY(read_at(file_.descriptor, end_, {buffer_.get() + start_ + held, capacity_ - start_ - held}));
  end_ += count;
  block_ = std::min<size_t>(2 * block_, 64 << 10);
  return count;
}

Result<bool> LineReader::next() {
  line_ = {};
  had_break_ = false;
  size_t searched = 0;
  while (!at_end_) {
    const std::string_view held(buffer_.get() + start_, end_ - begin_);
    const size_t line_end = held.find('\n', searched);
    // The next round searches only what is added, so a long line isn't scanned again with each
    // block.
    searched = held.size();
    if (line_end == held.npos && TRY(read_more()) > 0) continue;
    if (line_end == held.npos && searched == 0) return false;
    had_break_ = line_end != held.npos;
    at_end_ = !had_break_;
    // Reading at the end may have moved the buffer.
    line_ = std::string_view(buffer_.get() + start_, had_break_ ? line_end : searched);
    start_ += line_.size() + had_break_;
    begin_ += line_.size() + had_break_;
    return true;
  }
  return false;
}

}  // namespace corvid
