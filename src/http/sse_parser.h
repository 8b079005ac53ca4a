// Server-sent events, from the bytes of a response.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace corvid::http {

struct SseEvent {
  std::string_view name;  // empty when the event has none
  std::string_view data;  // its lines joined by line feeds
  std::string_view raw;   // the bytes as they came, to quote them in errors
};

/// Cuts a stream of bytes into events, wherever its chunks begin and end.
class SseParser {
 public:
  /// Call it only when next_event has nothing more to give.
  void add(std::string_view bytes);
  /// The stream has ended: what is left is an event as well.
  void finish() { finished_ = true; }
  bool finished() const { return finished_; }

  /// Its texts live until the next call of any function here.
  std::optional<SseEvent> next_event();
  /// How much has come of an event whose end is still missing.
  size_t unfinished_size() const { return buffer_.size() - event_begin_; }

 private:
  std::optional<std::string_view> next_line();
  void take_field(std::string_view line);
  std::optional<SseEvent> end_event();

  std::string buffer_;
  size_t event_begin_ = 0;
  size_t line_begin_ = 0;
  size_t searched_ = 0;  // no line ends before this
  bool after_return_ = false;
  bool first_line_ = true;
  bool finished_ = false;

  std::string name_;
  std::string data_;
  bool has_data_ = false;
  bool delivered_ = false;  // the name and data are those of the event given out last
};

}  // namespace corvid::http
