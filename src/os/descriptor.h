// A file descriptor that closes itself.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <utility>

#include "base/result.h"

namespace corvid {

/// Owns an open descriptor, or nothing. Open every one close-on-exec.
class Descriptor {
 public:
  Descriptor() = default;
  /// Takes what a system call returned; a negative number is nothing.
  explicit Descriptor(int number) : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(other.release()) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  ~Descriptor() { close(); }

  explicit operator bool() const { return number_ >= 0; }
  int get() const { return number_; }
  int release() { return std::exchange(number_, -1); }
  void close();

 private:
  int number_ = -1;
};

/// Writes everything, for descriptors that block.
Result<> write_all(const Descriptor& descriptor, std::string_view bytes);

/// Reads from a place in a file, whatever was read before. Fewer bytes than asked for only at its end.
Result<size_t> read_at(const Descriptor& descriptor, uint64_t offset, std::span<char> buffer);
/// Where a file has bytes that were written, from an offset on: holes between them read as zeros. UINT64_MAX
/// when none follow.
uint64_t next_data(const Descriptor& file, uint64_t offset);

}  // namespace corvid
