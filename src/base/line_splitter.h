// Cuts a stream of bytes into lines.
#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace corvid {

class LineSplitter {
 public:
  using OnLine = std::function<void(std::string_view)>;

  /// `on_line` gets each line without its "\n" or "\r\n". One of more than `limit` bytes is dropped
  /// without ever being held whole, and `on_dropped` told.
  LineSplitter(size_t limit, OnLine on_line, std::function<void()> on_dropped);

  void add(std::string_view bytes);
  /// At the end of the stream: what is left is a line as well.
  void finish();

 private:
  void end_line(std::string_view line);

  const size_t limit_;
  const OnLine on_line_;
  const std::function<void()> on_dropped_;
  std::string begun_;  // a line whose end is still to come
  bool too_long_ = false;
};

}  // namespace corvid
