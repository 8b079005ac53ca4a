// Text that one side goes on writing while others hold what was there before.
#pragma once

#include <atomic>
#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <boost/smart_ptr/intrusive_ref_counter.hpp>
#include <concepts>
#include <string>
#include <string_view>

namespace corvid {

/// A reference to a buffer that only grows, and a length. A copy costs a pointer, whatever the
/// text weighs, and keeps reading the same text while the original grows, also on another thread.
/// One object belongs to one thread at a time, like a std::string.
class SharedText {
 public:
  SharedText() = default;
  SharedText(std::string_view text) { append(text); }
  SharedText(const std::string& text) : SharedText(std::string_view(text)) {}
  SharedText(const char* text) : SharedText(std::string_view(text)) {}

  /// Valid as long as this object or any copy of it lives and isn't appended to.
  std::string_view view() const {
    return buffer_ ? std::string_view(buffer_->text(), size_) : std::string_view();
  }
  operator std::string_view() const { return view(); }
  std::string str() const { return std::string(view()); }
  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }

  /// Costs what the piece weighs, on average. Whoever appends to a text that has grown elsewhere
  /// gets a buffer of their own.
  void append(std::string_view piece);
  SharedText& operator+=(std::string_view piece) {
    append(piece);
    return *this;
  }

  template <std::convertible_to<std::string_view> Text>
  friend bool operator==(const SharedText& a, const Text& b) {
    const std::string_view left = a, right = b;
    return left.size() == right.size() && (left.data() == right.data() || left == right);
  }

 private:
  struct Buffer : boost::intrusive_ref_counter<Buffer> {
    explicit Buffer(size_t capacity) : capacity(capacity) {}
    static void* operator new(size_t size, size_t capacity) { return ::operator new(size + capacity); }
    static void operator delete(void* buffer) { ::operator delete(buffer); }
    static void operator delete(void* buffer, size_t) { ::operator delete(buffer); }
    char* text() { return reinterpret_cast<char*>(this + 1); }

    const size_t capacity;
    std::atomic<size_t> used = 0;  // the longest length handed out
  };

  boost::intrusive_ptr<Buffer> buffer_;
  size_t size_ = 0;
};

}  // namespace corvid
