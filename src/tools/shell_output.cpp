#include "tools/shell_output.h"

#include "base/log.h"
#include "tools/kept_outputs.h"

namespace corvid {
namespace {

constexpr uint64_t file_limit = 256 << 20;
constexpr size_t file_piece = 64 << 10;

}  // namespace

void ShellOutput::add(ControlFilter& filter, std::string_view bytes) {
  std::string text = filter.filter(is_utf8(bytes) ? bytes : to_utf8(bytes));
  write_over(text);
  size_.add(text);
  // The file begins while the buffer still holds everything before this piece.
  if (!file_wanted_ && (size_.lines() > TruncationLimits().lines || size_.bytes > TruncationLimits().bytes))
    begin_file();
  tail_.add(text);
  if (path_.empty() || !missing_.empty()) return;
  pending_ += text;
  if (pending_.size() >= file_piece) write_pending();
}

// Of a progress bar only its newest state is left, as in a terminal: the others would push out what counts.
void ShellOutput::write_over(std::string& text) {
  const size_t first = text.find('\r');
  if (first == std::string::npos) return;
  if (text.find('\n') > first) {
    tail_.drop_open_line();
    size_.drop_open_line();
    pending_.erase(pending_.rfind('\n') + 1);
  }
  std::string left;
  for (const char byte : text) {
    if (byte == '\r')
      left.erase(left.rfind('\n') + 1);
    else
      left += byte;
  }
  text = std::move(left);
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
  if (!pending_.empty()) write_pending();
}

TruncationResult ShellOutput::tail() const {
  TruncationResult result = truncate_tail(tail_.text(), size_);
  if (result.truncated && !result.truncated_by) result.truncated_by = TruncatedBy::bytes;
  return result;
}

}  // namespace corvid
