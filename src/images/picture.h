// What the decoders of this folder share. They read bytes from strangers: each length and offset is
// checked, and sizes are refused before memory is taken for them.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace corvid {

/// What a picture may take in memory.
constexpr uint64_t largest_picture = 512 * 1024 * 1024;

/// Fails when there are no pixels, or more than fit into the largest picture.
Result<> check_picture_size(uint64_t width, uint64_t height, uint64_t pixel_size);

struct Pixel {
  uint8_t red = 0, green = 0, blue = 0, alpha = 255;
  bool operator==(const Pixel&) const = default;
};

struct Picture {
  uint32_t width = 0;
  uint32_t height = 0;
  std::vector<Pixel> pixels;  // row after row, from the top left

  Pixel& at(uint32_t x, uint32_t y) { return pixels[size_t{y} * width + x]; }
};

/// Black and opaque.
Result<Picture> make_picture(uint64_t width, uint64_t height);

std::unexpected<Error> damaged_picture();
std::unexpected<Error> unsupported_picture();

/// Beyond the end it reads zeros, and remembers that something was missing.
class ByteReader {
 public:
  explicit ByteReader(std::string_view bytes) : bytes_(bytes) {}

  uint8_t byte() { return static_cast<uint8_t>(number<1>()); }
  uint16_t little16() { return __builtin_bswap16(big16()); }
  uint32_t little32() { return __builtin_bswap32(big32()); }
  uint16_t big16() { return static_cast<uint16_t>(number<2>()); }
  uint32_t big32() { return number<4>(); }

  /// The next bytes; empty when fewer are left.
  std::string_view take(uint64_t size);
  void skip(uint64_t size) { take(size); }
  /// All that is left.
  std::string_view rest() const { return bytes_; }
  bool missed_some() const { return missed_some_; }

 private:
  template <size_t size>
  uint32_t number() {
    if (bytes_.size() < size) [[unlikely]] {
      missed_some_ = true;
      bytes_ = {};
      return 0;
    }
    uint32_t value = 0;
    for (size_t i = 0; i < size; ++i) value = value << 8 | static_cast<uint8_t>(bytes_[i]);
    bytes_.remove_prefix(size);
    return value;
  }

  std::string_view bytes_;
  bool missed_some_ = false;
};

}  // namespace corvid
