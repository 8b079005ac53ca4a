// One decoder for each format. They fail on anything that is missing or makes no sense.
#pragma once

#include <array>
#include <cmath>
#include <optional>

#include "images/picture.h"

namespace corvid {

Result<Picture> decode_bmp(std::string_view bytes);
Result<Picture> decode_dds(std::string_view bytes);
Result<Picture> decode_exr(std::string_view bytes);
Result<Picture> decode_farbfeld(std::string_view bytes);
Result<Picture> decode_hdr(std::string_view bytes);
Result<Picture> decode_icon(std::string_view bytes);
Result<Picture> decode_pnm(std::string_view bytes);
Result<Picture> decode_qoi(std::string_view bytes);
Result<Picture> decode_tga(std::string_view bytes);
/// Its files have no mark at their start, so all of the header has to make sense.
bool is_tga(std::string_view bytes);

/// The largest picture of an icon, as it stands in the file: a PNG or a bitmap without file header.
Result<std::string_view> find_largest_in_icon(std::string_view bytes);

/// Which bits of a number are a colour, as bitmaps and textures say it.
class ChannelMask {
 public:
  explicit ChannelMask(uint32_t mask);
  bool empty() const { return mask_ == 0; }
  /// Stretched to 0 to 255.
  uint8_t of(uint32_t value) const { return static_cast<uint8_t>(std::lround((value & mask_) * scale_)); }

 private:
  uint32_t mask_;
  double scale_;
};
struct PixelMasks {
  ChannelMask red, green, blue, alpha;  // without alpha all is opaque
  Pixel of(uint32_t value) const {
    return {red.of(value), green.of(value), blue.of(value), alpha.empty() ? uint8_t{255} : alpha.of(value)};
  }
};

/// A bitmap without file header. `pixels`: where they begin; absent: behind the colours. In icons the
/// picture is followed by a mask of what is transparent, and its height counts both.
struct BitmapPlace {
  std::optional<uint32_t> pixels = {};
  bool in_icon = false;
};
Result<Picture> decode_bitmap(std::string_view bytes, BitmapPlace place);

/// Light as a byte of the usual colour space, where 1 and more is white.
uint8_t byte_of_light(float light);

}  // namespace corvid
