/*
 * Cuts a growing buffer into lines and gathers their fields until an empty line ends an event. The
 * caller adds a chunk, then takes events until there are none. Positions in `buffer_` and the flag
 * for a carriage return carry the state from chunk to chunk.
 */
#include "http/sse_parser.h"

#include <algorithm>

#include "base/text.h"

namespace corvid::http {

// After a search without result, `searched_` is at the buffer's end. Right after an event it lies
// one before `event_begin_`, and the subtraction would wrap around.
void SseParser::add(std::string_view bytes) {
  buffer_.erase(0, event_begin_);
  line_begin_ -= event_begin_;
  searched_ -= event_begin_;
  event_begin_ = 0;
  buffer_ += bytes;
}

std::optional<std::string_view> SseParser::next_line() {
  // "\r\n" is one line ending, also when a chunk ended in between.
  if (after_return_ && line_begin_ < buffer_.size()) {
    if (buffer_[line_begin_] == '\n') ++line_begin_;
    after_return_ = false;
  }
  const auto from = buffer_.begin() + static_cast<ptrdiff_t>(std::max(searched_, line_begin_));
  const auto found = std::find_if(from, buffer_.end(), [](char c) { return c == '\n' || c == '\r'; });
  const size_t end = static_cast<size_t>(found - buffer_.begin());
  searched_ = end;
  // A line without its ending counts only after `finish`, and only if it isn't empty.
  if (end == buffer_.size() && !(finished_ && line_begin_ < end)) return std::nullopt;

  const std::string_view line = std::string_view(buffer_).substr(line_begin_, end - line_begin_);
  after_return_ = found != buffer_.end() && *found == '\r';
  line_begin_ = std::min(end + 1, buffer_.size());
  return line;
}

std::optional<SseEvent> SseParser::next_event() {
  // Clearing waits until this call because the last event's views point into these strings.
  if (std::exchange(delivered_, false)) {
    name_.clear();
    data_.clear();
    has_data_ = false;
  }
  while (auto line = next_line()) {
    if (std::exchange(first_line_, false) && skip_prefix(*line, byte_order_mark))
      event_begin_ += byte_order_mark.size();
    if (!line->empty())
      take_field(*line);
    else if (auto event = end_event())
      return event;
  }
  return finished_ ? end_event() : std::nullopt;
}

void SseParser::take_field(std::string_view line) {
  // "data: x" gives the value "x"; "data" without a colon is a field with an empty value.
  const size_t colon = std::min(line.find(':'), line.size());
  std::string_view value = line.substr(std::min(colon + 1, line.size()));
  if (value.starts_with(' ')) value.remove_prefix(1);
  const std::string_view field = line.substr(0, colon);
  if (field == "event") {
    name_ = value;
  } else if (field == "data") {
    if (std::exchange(has_data_, true)) data_ += '\n';
    data_ += value;
  }
}

std::optional<SseEvent> SseParser::end_event() {
  const size_t begin = std::exchange(event_begin_, line_begin_);
  if (name_.empty() && !has_data_) return std::nullopt;
  delivered_ = true;
  // Checked only on the joined data, so a character split between chunks is whole again.
  if (!is_utf8(data_)) data_ = to_utf8(data_);
  return SseEvent{name_, data_, std::string_view(buffer_).substr(begin, line_begin_ - begin)};
}

}  // namespace corvid::http
