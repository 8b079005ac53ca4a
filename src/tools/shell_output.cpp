#include "tools/shell_output.h"

#include "base/log.h"
#include "tools/kept_outputs.h"

namespace corvid {
namespace {

constexpr uint64_t file_limit = 256 << 20;
constexpr size_t file_piece = 64 << 10;
// In bytes. Programs that write in blocks, which end anywhere, take larger ones.
constexpr size_t longest_bar = 1000;

// "Receiving objects: 7%" and "Receiving objects: 8%", which `tail` passes on at once.
bool is_next_percentage(std::string_view state, std::string_view next) {
  const std::string_view word = state.substr(0, state.find(' '));
  return !word.empty() && state.contains('%') && next.starts_with(word);
}

// As curl tells its progress.
bool is_only_numbers(std::string_view state) {
  const auto is_letter = [](char c) { return static_cast<unsigned char>(c | 0x20) >= 'a'; };
  return state.size() <= longest_bar && std::ranges::adjacent_find(state, [&](char a, char b) {
                                          return is_letter(a) && is_letter(b);
                                        }) == state.end();
}

}  // namespace

void ShellOutput::add(Stream& stream, Stream& other, std::string_view bytes) {
  const std::string shown = stream.filter.filter(is_utf8(bytes) ? bytes : to_utf8(bytes));
  if (shown.empty()) return;
  // A bar waits until it is done. All else keeps its order.
  if (!other.is_bar) keep_line(other);
  std::string_view text = shown;
  bool came_alone = stream.ended_itself;
  for (size_t end; (end = text.find('\r')) != text.npos; text.remove_prefix(end + 1)) {
    write(stream, text.substr(0, end));
    go_back(stream, text.substr(end + 1), came_alone && end == 0);
    came_alone = false;
  }
  write(stream, text);
  stream.ended_itself = bytes.size() < longest_bar;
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

// Only a bar is written over. Other returns stand within a text, such as lines of a file with Windows' line
// ends that were joined: they wipe nothing.
void ShellOutput::go_back(Stream& stream, std::string_view next, bool came_alone) {
  if (stream.line.ends_with('\n')) end_line(stream);
  const bool is_first = stream.line.empty() && !stream.is_kept;
  stream.is_bar |= is_first || came_alone || is_next_percentage(stream.line, next);
  if (!stream.is_bar) return;
  stream.line.clear();
  stream.is_kept = false;
}

void ShellOutput::end_line(Stream& stream) {
  keep_line(stream);
  stream.is_bar = stream.is_kept = false;
}

void ShellOutput::keep_line(Stream& stream) {
  if (stream.line.empty()) return;
  const std::string line = std::exchange(stream.line, {});
  if (stream.is_bar && !stream.is_kept) {
    // The model gets whole lines from the end: behind a very long one, that would be all.
    if (is_only_numbers(line) && size_.last_line() + line.size() > TruncationLimits().bytes) return;
    if (size_.open_line > 0) keep("\n");
  }
  keep(line);
  stream.is_kept = true;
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
    end.add(stream->line);
    size.add(stream->line);
  }
  TruncationResult result = truncate_tail(end.text(), size);
  if (result.truncated && !result.truncated_by) result.truncated_by = TruncatedBy::bytes;
  return result;
}

}  // namespace corvid
