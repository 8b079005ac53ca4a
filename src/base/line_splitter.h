// Cuts a stream of bytes into lines.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <utility>

namespace corvid {

class LineSplitter {
 public:
  using OnLine = std::function<void(std::string_view)>;

  /// `on_line` gets each line without its "\n" or "\r\n".
  explicit LineSplitter(OnLine on_line) : on_line_(std::move(on_line)) {}
  /// A line of more than `limit` bytes is dropped without ever being held whole, and `on_dropped`
  /// called in its place. `on_piece` gets such a line in pieces before.
  LineSplitter(size_t limit, OnLine on_line, std::function<void()> on_dropped, OnLine on_piece = {})
      : limit_(limit),
        on_line_(std::move(on_line)),
        on_dropped_(std::move(on_dropped)),
        on_piece_(std::move(on_piece)) {}

  void add(std::string_view bytes);
  /// At the end of the stream: what is left is a line as well.
  void finish();

 private:
  void end_line(std::string_view line);
  void drop(std::string_view piece);

  const size_t limit_ = SIZE_MAX - 1;
  const OnLine on_line_;
  const std::function<void()> on_dropped_;
  const OnLine on_piece_;
  std::string begun_;  // a line whose end is still to come
  bool too_long_ = false;
};

}  // namespace corvid
