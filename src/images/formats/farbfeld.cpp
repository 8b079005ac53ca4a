// Four numbers of 16 bits for each pixel, and nothing else.
#include "images/formats/decoders.h"

namespace corvid {

Result<Picture> decode_farbfeld(std::string_view bytes) {
  ByteReader input(bytes);
  input.skip(8);
  const uint32_t width = input.big32();
  const uint32_t height = input.big32();
  // Eight bytes for each pixel, checked before memory is taken; the product needs 64 bits.
  if (uint64_t{width} * height > input.rest().size() / 8) return damaged_picture();
  Picture picture = TRY(make_picture(width, height));
  // Keeps the upper byte: 0xFFFF becomes 255, and 0x00FF becomes 0. Each call moves the reader on,
  // so the four calls must stay in file order.
  const auto channel = [&] { return static_cast<uint8_t>(input.big16() >> 8); };
  for (Pixel& pixel : picture.pixels) {
    pixel.red = channel();
    pixel.green = channel();
    pixel.blue = channel();
    pixel.alpha = channel();
  }
  return picture;
}

}  // namespace corvid
