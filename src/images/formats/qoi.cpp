// "Quite OK" images: each pixel as a difference from earlier ones.
#include "images/formats/decoders.h"

namespace corvid {

Result<Picture> decode_qoi(std::string_view bytes) {
  ByteReader input(bytes);
  input.skip(4);
  const uint32_t width = input.big32();
  const uint32_t height = input.big32();
  input.skip(2);
  // A byte stands for 62 pixels at most.
  if (uint64_t{width} * height / 62 > input.rest().size()) return damaged_picture();
  Picture picture = TRY(make_picture(width, height));

  std::array<Pixel, 64> seen = {};
  // Places not yet filled are transparent black, whereas the first `pixel` to differ from is
  // opaque black.
  seen.fill({.alpha = 0});
  Pixel pixel;
  uint32_t repeats = 0;
  for (Pixel& target : picture.pixels) {
    if (repeats > 0) {
      --repeats;
      target = pixel;
      continue;
    }
    const uint8_t code = input.byte();
    if (code >= 0xFE) {
      pixel.red = input.byte();
      pixel.green = input.byte();
      pixel.blue = input.byte();
      if (code == 0xFF) pixel.alpha = input.byte();
    } else if (code < 0x40) {
      pixel = seen[code];
    } else if (code < 0x80) {
      // Two bits from 0 to 3 mean -2 to 1. Channels wrap round at 8 bits, so 1 - 2 gives 255.
      pixel.red += (code >> 4 & 3) - 2;
      pixel.green += (code >> 2 & 3) - 2;
      pixel.blue += (code & 3) - 2;
    } else if (code < 0xC0) {
      // Red and blue are told relative to the change in green. Code 0xA5 and then 0x9C change
      // green by 5, red by 5 - 8 + 9 = 6 and blue by 5 - 8 + 12 = 9.
      const int green = (code & 63) - 32;
      const uint8_t others = input.byte();
      pixel.red += green - 8 + (others >> 4);
      pixel.green += green;
      pixel.blue += green - 8 + (others & 15);
    } else {
      // This pixel is written below, so only the others are counted: 0xC0 leaves none and 0xFD
      // leaves 61, 62 in all.
      repeats = code & 63;
    }
    if (input.missed_some()) return damaged_picture();
    // Must follow every code, as later codes below 0x40 name a pixel by this place. Opaque black
    // goes to 255 * 11 % 64 = 53.
    seen[(pixel.red * 3 + pixel.green * 5 + pixel.blue * 7 + pixel.alpha * 11) % 64] = pixel;
    target = pixel;
  }
  input.skip(8);  // a mark
  if (input.missed_some()) return damaged_picture();
  return picture;
}

}  // namespace corvid
