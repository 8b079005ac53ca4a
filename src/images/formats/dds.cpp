// Textures for graphics cards: in blocks of 4 by 4 pixels of three kinds, or plain.
#include <algorithm>

#include "images/formats/decoders.h"

namespace corvid {
namespace {

using Block = std::array<Pixel, 16>;

// Averages two colours by weight, channel by channel, in whole numbers that round down. Red and
// blue at 2 to 1 give (255 * 2 + 0) / 3 = 170 red and 85 blue. Alpha is not mixed; the result
// keeps the default of Pixel.
Pixel mix(const Pixel& a, const Pixel& b, int parts_of_a, int parts_of_b) {
  const auto channel = [&](uint8_t of_a, uint8_t of_b) {
    return static_cast<uint8_t>((of_a * parts_of_a + of_b * parts_of_b) / (parts_of_a + parts_of_b));
  };
  return {channel(a.red, b.red), channel(a.green, b.green), channel(a.blue, b.blue)};
}

// Two colours and what lies between them; two bits choose for each pixel.
void read_colours(ByteReader& input, Block& block, bool may_be_transparent) {
  // Five bits of red, six of green and five of blue. The empty fourth mask makes both colours
  // opaque.
  static const PixelMasks masks{ChannelMask(0xF800), ChannelMask(0x7E0), ChannelMask(0x1F), ChannelMask(0)};
  const uint16_t first = input.little16();
  const uint16_t second = input.little16();
  std::array<Pixel, 4> colours{masks.of(first), masks.of(second)};
  // The order of the two raw numbers picks the meaning of choices 2 and 3: two colours at the
  // thirds, or one in the middle and a transparent one. Kinds with alpha of their own pass false
  // and get the thirds in either order.
  if (first > second || !may_be_transparent) {
    colours[2] = mix(colours[0], colours[1], 2, 1);
    colours[3] = mix(colours[0], colours[1], 1, 2);
  } else {
    colours[2] = mix(colours[0], colours[1], 1, 1);
    colours[3] = {.alpha = 0};
  }
  // The lowest two bits belong to the top left pixel, and rows follow each other. A first byte of
  // 0xE4 is 11 10 01 00, so the first row takes colours 0, 1, 2 and 3.
  uint32_t choices = input.little32();
  for (Pixel& pixel : block) {
    pixel = colours[choices & 3];
    choices >>= 2;
  }
}

void read_block_1(ByteReader& input, Block& block) {
  read_colours(input, block, true);
}

void read_block_3(ByteReader& input, Block& block) {
  // The alpha bytes come before the colours but must be applied after them, because read_colours
  // replaces whole pixels. Hence a second reader for these eight bytes.
  ByteReader alpha(input.take(8));
  read_colours(input, block, false);
  for (size_t i = 0; i < block.size(); i += 2) {
    const uint8_t both = alpha.byte();
    // Four bits for a pixel, the lower half first; times 17 stretches 15 to exactly 255.
    block[i].alpha = (both & 15) * 17;
    block[i + 1].alpha = (both >> 4) * 17;
  }
}

void read_block_5(ByteReader& input, Block& block) {
  const int first = input.byte();
  const int second = input.byte();
  uint64_t choices = input.little32();
  // Sixteen choices of three bits are 48 bits, read as 32 and 16.
  choices |= uint64_t{input.little16()} << 32;
  read_colours(input, block, false);
  std::array<uint8_t, 8> levels{static_cast<uint8_t>(first), static_cast<uint8_t>(second)};
  // With the larger level first, six levels lie between the two. Otherwise there are four,
  // levels[6] keeps its initial 0 and levels[7] becomes 255: from 0 and 255 come 51, 102, 153 and
  // 204 at places 2 to 5.
  const int steps = first > second ? 7 : 5;
  for (int i = 1; i < steps; ++i)
    levels[static_cast<size_t>(i) + 1] = static_cast<uint8_t>((first * (steps - i) + second * i) / steps);
  if (first <= second) levels[7] = 255;
  for (Pixel& pixel : block) {
    pixel.alpha = levels[choices & 7];
    choices >>= 3;
  }
}

struct BlockKind {
  std::string_view name;
  uint32_t number_from, number_to;  // in files with the newer header
  // Bytes in a block. It must equal what `read` consumes, since read_blocks checks the length of
  // the input with it.
  uint32_t size;
  void (*read)(ByteReader& input, Block& block);
};
constexpr BlockKind kinds[] = {
    {"DXT1", 70, 72, 8, read_block_1},
    {"DXT3", 73, 75, 16, read_block_3},
    {"DXT5", 76, 78, 16, read_block_5},
};

// Either match is enough. Without the newer header the number is 0, which lies in no range.
const BlockKind* find_kind(std::string_view name, uint32_t number) {
  for (const BlockKind& kind : kinds)
    if (kind.name == name || (number >= kind.number_from && number <= kind.number_to)) return &kind;
  return nullptr;
}

Result<Picture> read_blocks(ByteReader& input, const BlockKind& kind, uint32_t width, uint32_t height) {
  // Sizes are rounded up to whole blocks, so 5 by 4 pixels need two. Adding in 64 bits keeps a
  // width near the limit from wrapping, and the check comes before memory is taken for the
  // picture.
  if ((uint64_t{width} + 3) / 4 * ((uint64_t{height} + 3) / 4) > input.rest().size() / kind.size)
    return damaged_picture();
  Picture picture = TRY(make_picture(width, height));
  Block block;
  for (uint32_t top = 0; top < height; top += 4)
    for (uint32_t left = 0; left < width; left += 4) {
      kind.read(input, block);
      // A block holds 16 pixels even at the right and lower edges; what lies outside the picture
      // is read and dropped.
      for (uint32_t y = top; y < std::min(top + 4, height); ++y)
        for (uint32_t x = left; x < std::min(left + 4, width); ++x)
          picture.at(x, y) = block[(y - top) * 4 + x - left];
    }
  return picture;
}

Result<Picture> read_plain(ByteReader& input, uint32_t depth, const PixelMasks& masks, uint32_t width,
                           uint32_t height) {
  // From 1 to 4, as decode_dds lets through just the depths 8, 16, 24 and 32. So the division
  // below is not by zero and the shifts stay under 32.
  const uint32_t size = depth / 8;
  if (uint64_t{width} * height > input.rest().size() / size) return damaged_picture();
  Picture picture = TRY(make_picture(width, height));
  for (Pixel& pixel : picture.pixels) {
    uint32_t value = 0;
    for (uint32_t i = 0; i < size; ++i) value |= uint32_t{input.byte()} << i * 8;
    pixel = masks.of(value);
  }
  return picture;
}

}  // namespace

Result<Picture> decode_dds(std::string_view bytes) {
  ByteReader input(bytes);
  input.skip(12);
  // Height comes before width here.
  const uint32_t height = input.little32();
  const uint32_t width = input.little32();
  input.skip(60);
  const uint32_t flags = input.little32();
  const std::string_view name = input.take(4);
  const uint32_t depth = input.little32();
  const uint32_t red = input.little32(), green = input.little32(), blue = input.little32(),
                 alpha = input.little32();
  input.skip(20);
  // The newer header stands directly behind the old one: the number, then 16 bytes that are passed
  // over.
  const uint32_t number = name == "DX10" ? input.little32() : 0;
  if (name == "DX10") input.skip(16);
  if (input.missed_some()) return damaged_picture();

  constexpr uint32_t has_alpha = 1, has_name = 4, has_masks = 64;
  // A name decides even if masks are flagged too.
  if (flags & has_name) {
    const BlockKind* kind = find_kind(name, number);
    return kind ? read_blocks(input, *kind, width, height) : unsupported_picture();
  }
  if (!(flags & has_masks) || depth % 8 != 0 || depth == 0 || depth > 32) return unsupported_picture();
  // The alpha mask counts only if its flag is set; an empty one makes the picture opaque.
  return read_plain(
      input, depth,
      {ChannelMask(red), ChannelMask(green), ChannelMask(blue), ChannelMask(flags & has_alpha ? alpha : 0)},
      width, height);
}

}  // namespace corvid
