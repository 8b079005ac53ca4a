/*
 * Keeps the decoders within bounds: a picture's size is judged before its pixels are allocated,
 * and a read past the end sets a flag that decoders ask for later.
 */
#include "images/picture.h"

namespace corvid {

Result<> check_picture_size(uint64_t width, uint64_t height, uint64_t pixel_size) {
  if (width == 0 || height == 0) return damaged_picture();
  // Each side is compared first, so the product cannot overflow. With 4 bytes a pixel, 16384x8192
  // just passes.
  if (width > largest_picture || height > largest_picture || width * height > largest_picture / pixel_size)
    return fail(ErrorKind::too_large, "its {}x{} pixels take more than {} MiB", width, height,
                largest_picture >> 20);
  return {};
}

Result<Picture> make_picture(uint64_t width, uint64_t height) {
  TRY(check_picture_size(width, height, sizeof(Pixel)));
  return Picture{static_cast<uint32_t>(width), static_cast<uint32_t>(height),
                 std::vector<Pixel>(width * height)};
}

std::unexpected<Error> damaged_picture() {
  return fail(ErrorKind::invalid, "the image is damaged");
}

std::unexpected<Error> unsupported_picture() {
  return fail(ErrorKind::not_supported, "this kind of image is not supported");
}

std::string_view ByteReader::take(uint64_t size) {
  if (size > bytes_.size()) {
    missed_some_ = true;
    // What is left is dropped too, so that smaller reads afterwards do not succeed at a wrong
    // place.
    bytes_ = {};
    return {};
  }
  const std::string_view taken = bytes_.substr(0, size);
  bytes_.remove_prefix(size);
  return taken;
}

}  // namespace corvid
