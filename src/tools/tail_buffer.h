// The end of a text that is too long to keep.
#pragma once

#include <string>
#include <string_view>

#include "base/text.h"

namespace corvid {

/// Keeps the last `capacity` bytes, and only whole characters.
class TailBuffer {
 public:
  explicit TailBuffer(size_t capacity = 102'400) : capacity_(capacity) {}

  void add(std::string_view text) {
    text_ += text;
    if (text_.size() <= capacity_) return;
    text_.erase(0, text_.size() - last_bytes(text_, capacity_).size());
    cut_ = true;
  }

  const std::string& text() const { return text_; }
  bool cut() const { return cut_; }

 private:
  const size_t capacity_;
  std::string text_;
  bool cut_ = false;
};

}  // namespace corvid
