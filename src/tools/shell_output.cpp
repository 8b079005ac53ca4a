#include "tools/shell_output.h"

#include "base/log.h"
#include "tools/kept_outputs.h"

namespace corvid {
namespace {

constexpr uint64_t file_limit = 256 << 20;
constexpr size_t file_piece = 64 << 10;
// In bytes. Programs that write in blocks, which end anywhere, take larger ones.
constexpr size_t longest_bar = 1000;

// A word has more than one letter: units change, and spinners turn.
bool repeats_words(std::string_view next, std::string_view state) {
  const auto is_letter = [](char c) { return static_cast<unsigned char>(c | 0x20) >= 'a'; };
  while (!state.empty()) {
    const auto begin = std::ranges::find_if(state, is_letter);
    const auto end = std::find_if_not(begin, state.end(), is_letter);
    const std::string_view word(begin, end);
    if (count_chars(word) > 1 && !next.contains(word)) return false;
    state = {end, state.end()};
  }
  return true;
}

// "7 %", "7/100", "7 MB/s". A date has two strokes.
bool tells_progress(std::string_view state) {
  const auto is_digit_at = [&](size_t i) { return i < state.size() && state[i] >= '0' && state[i] <= '9'; };
  const size_t stroke = state.find('/');
  return state.contains('%') || state.contains("/s") ||
         (stroke == state.rfind('/') && is_digit_at(stroke - 1) && is_digit_at(stroke + 1));
}

}  // namespace

void ShellOutput::add(Stream& stream, Stream& other, std::string_view bytes) {
  const std::string shown = stream.filter.filter(is_utf8(bytes) ? bytes : to_utf8(bytes));
  if (shown.empty()) return;
  // A bar waits until it is done. All else keeps its order.
  if (!other.is_bar) keep_line(other);
  std::string_view text = shown;
  for (size_t end; (end = text.find('\r')) != text.npos;) {
    write(stream, text.substr(0, end));
    text.remove_prefix(end + 1);
    go_back(stream, text);
  }
  write(stream, text);
  if (size_.open_line == 0 && other.line.ends_with('\n')) end_line(other);
}

void ShellOutput::write(Stream& stream, std::string_view text) {
  if (text.empty()) return;
  if (stream.line.ends_with('\n')) end_line(stream);
  if (const size_t closed = text.rfind('\n') + 1; closed > 0) {
    stream.line += text.substr(0, closed);
    text.remove_prefix(closed);
    // curl's is done before the last of what it was asked for is there, which often is a single line.
    if (stream.is_bar && !stream.is_kept && text.empty() && size_.open_line > 0) return;
    end_line(stream);
  }
  stream.line += text;
  if (stream.is_kept || stream.line.size() > longest_bar) keep_line(stream);
}

void ShellOutput::go_back(Stream& stream, std::string_view next) {
  if (stream.line.ends_with('\n')) end_line(stream);
  if (stream.line.empty() && !stream.is_kept) {
    stream.is_bar = true;
    return;
  }
  // Lines that were joined have a blank between them already.
  if (!next.starts_with(' ')) stream.line += '\n';
  if (stream.is_kept) keep_line(stream);
  keep_state(stream);
  stream.state = std::exchange(stream.line, {});
  stream.is_kept = false;
}

// Only a bar is written over: it says the same again with other numbers. Other returns end lines of a file
// from another system, and what joined those has put a blank behind each.
bool ShellOutput::Stream::is_state_over() const {
  const std::string_view next = std::string_view(line).substr(0, std::min(line.find('\n'), longest_bar));
  const bool same_words = repeats_words(next, state);
  if (is_bar) return same_words || (tells_progress(state) && tells_progress(next));
  return same_words && tells_progress(next) && !next.starts_with(' ');
}

void ShellOutput::keep_state(Stream& stream) {
  if (stream.state.empty()) return;
  if (stream.is_state_over())
    stream.is_bar = true;
  else
    keep_apart(stream, stream.state);
  stream.state.clear();
}

void ShellOutput::keep_line(Stream& stream) {
  keep_state(stream);
  if (stream.line.empty()) return;
  const std::string line = std::exchange(stream.line, {});
  // The model gets whole lines from the end: behind a very long one, curl's numbers would be all.
  if (stream.is_bar && !stream.is_kept && line.size() <= longest_bar && repeats_words("", line) &&
      size_.last_line() + line.size() > TruncationLimits().bytes)
    return;
  keep_apart(stream, line);
  stream.is_kept = true;
}

void ShellOutput::end_line(Stream& stream) {
  keep_line(stream);
  stream.is_bar = stream.is_kept = false;
}

// Both streams share the text. A bar has a line of its own.
void ShellOutput::keep_apart(const Stream& stream, std::string_view text) {
  if (stream.is_bar && !stream.is_kept && size_.open_line > 0) keep("\n");
  keep(text);
}

void ShellOutput::keep(std::string_view text) {
  size_.add(text);
  // The file begins while the buffer still holds everything before this piece.
  if (!file_wanted_ && (size_.lines() > TruncationLimits().lines || size_.bytes > TruncationLimits().bytes))
    begin_file();
  tail_.add(text);
  if (path_.empty() || !missing_.empty()) return;
  pending_ += text;
  if (pending_.size() >= file_piece) write_pending();
}

void ShellOutput::begin_file() {
  file_wanted_ = true;
  auto path = env_.create_temp_file(kept_output_prefix, kept_output_suffix, CancelToken::none());
  if (!path) {
    log_warn("corvid_tools::shell_output", "bash full-output temp file init failed: " + path.error().text());
    return;
  }
  path_ = *std::move(path);
  pending_ = tail_.text();
}

void ShellOutput::write_pending() {
  if (written_ + pending_.size() > file_limit) {
    pending_.resize(first_bytes(pending_, file_limit - written_).size());
    missing_ = "cut at " + format_size(file_limit);
    pending_ += "\n[Output " + missing_ + "]\n";
  }
  const auto result = env_.append_file(path_, pending_, CancelToken::none());
  if (!result) missing_ = "incomplete: " + result.error().message;
  written_ += pending_.size();
  pending_.clear();
}

void ShellOutput::finish() {
  keep_line(errors_.is_bar ? output_ : errors_);
  keep_line(errors_.is_bar ? errors_ : output_);
  if (!pending_.empty()) write_pending();
}

TruncationResult ShellOutput::tail() const {
  TailBuffer end = tail_;
  TextSize size = size_;
  for (const Stream* stream : {&output_, &errors_}) {
    const std::string open = (stream->is_state_over() ? "" : stream->state) + stream->line;
    end.add(open);
    size.add(open);
  }
  TruncationResult result = truncate_tail(end.text(), size);
  if (result.truncated && !result.truncated_by) result.truncated_by = TruncatedBy::bytes;
  return result;
}

}  // namespace corvid
