// Truevision images: with a list of colours, in true colour or grey, plain or in runs.
#include <algorithm>

#include "images/formats/decoders.h"

namespace corvid {
namespace {

enum Kind : uint8_t { listed = 1, coloured = 2, grey = 3 };

struct Header {
  // Reads the fields in the order they are stored. Bit 8 of the type tells of runs, so type 10 is
  // `coloured` in runs. Input that ends before the height leaves a side at 0, which `makes_sense`
  // refuses.
  explicit Header(ByteReader& input) {
    id_size = input.byte();
    has_list = input.byte();
    const uint8_t type = input.byte();
    kind = type & ~8;
    in_runs = (type & 8) != 0;
    list_start = input.little16();
    list_size = input.little16();
    list_depth = input.byte();
    input.skip(4);
    width = input.little16();
    height = input.little16();
    depth = input.byte();
    flags = input.byte();
  }

  static bool is_colour_depth(uint8_t depth) {
    return depth == 15 || depth == 16 || depth == 24 || depth == 32;
  }
  // `is_tga` has nothing else to know the format by, so loosening a test here makes it claim more
  // input. For `listed`, `depth` is the size of an index and `list_depth` that of a colour.
  bool makes_sense() const {
    if (has_list > 1 || width == 0 || height == 0 || (flags & 0xC0) != 0) return false;
    if (kind == listed) return has_list == 1 && is_colour_depth(list_depth) && (depth == 8 || depth == 16);
    return (kind == coloured && is_colour_depth(depth)) || (kind == grey && (depth == 8 || depth == 16));
  }

  uint8_t id_size, has_list, kind;
  bool in_runs;
  uint16_t list_start, list_size;
  uint8_t list_depth;
  uint16_t width, height;
  uint8_t depth, flags;
};

class Decoder {
 public:
  explicit Decoder(std::string_view bytes) : input_(bytes), header_(input_) {}

  Result<Picture> decode() {
    if (!header_.makes_sense()) return damaged_picture();
    input_.skip(header_.id_size);
    // The list is read even where the pixels do not use it, because they begin behind it.
    if (header_.has_list == 1)
      for (uint32_t i = 0; i < header_.list_size; ++i) list_.push_back(read_colour(header_.list_depth));
    // A run stands for 128 pixels at most.
    if (uint64_t{header_.width} * header_.height / (header_.in_runs ? 128 : 1) > input_.rest().size())
      return damaged_picture();
    Picture picture = TRY(make_picture(header_.width, header_.height));
    for (uint32_t y = 0; y < picture.height; ++y) {
      // Without the flag 0x20 the bottom row comes first: of 480 rows, the first one read becomes
      // row 479.
      const uint32_t row = header_.flags & 0x20 ? y : picture.height - 1 - y;
      for (uint32_t x = 0; x < picture.width; ++x)
        picture.at(header_.flags & 0x10 ? picture.width - 1 - x : x, row) = next_pixel();
      if (input_.missed_some()) return damaged_picture();
    }
    return picture;
  }

 private:
  // A packet's low 7 bits are its length less one. 0x83 repeats one pixel 4 times, while 0x03 has
  // 4 pixels of its own. `left_` outlives the row, so a packet may run on into the next.
  Pixel next_pixel() {
    if (!header_.in_runs) return read_pixel();
    if (left_ == 0) {
      const uint8_t packet = input_.byte();
      left_ = (packet & 127) + 1U;
      repeats_ = packet >= 128;
      if (repeats_) pixel_ = read_pixel();
    }
    --left_;
    return repeats_ ? pixel_ : read_pixel();
  }

  Pixel read_pixel() {
    if (header_.kind == coloured) return read_colour(header_.depth);
    const uint8_t low = input_.byte();
    // Both bytes are taken at depth 16, even when the second is not used as alpha; otherwise the
    // pixels after it would be read from the wrong place.
    const uint8_t high = header_.depth == 16 ? input_.byte() : 0;
    if (header_.kind == grey)
      return {low, low, low, header_.depth == 16 && has_alpha() ? high : uint8_t{255}};
    // An index below `list_start` wraps round to a huge number, so one comparison catches both
    // ends. Such pixels become opaque black.
    const uint32_t index = (low | uint32_t{high} << 8) - header_.list_start;
    return index < list_.size() ? list_[index] : Pixel{};
  }

  Pixel read_colour(uint8_t depth) {
    // Depths 15 and 16 both take two bytes, with five bits for each colour. The top bit is in none
    // of the masks.
    if (depth <= 16) {
      static const PixelMasks masks{ChannelMask(0x7C00), ChannelMask(0x3E0), ChannelMask(0x1F),
                                    ChannelMask(0)};
      return masks.of(input_.little16());
    }
    Pixel pixel;
    pixel.blue = input_.byte();
    pixel.green = input_.byte();
    pixel.red = input_.byte();
    // The fourth byte is read whether or not it counts as alpha, to stay in step with the pixels.
    if (depth == 32)
      if (const uint8_t alpha = input_.byte(); has_alpha()) pixel.alpha = alpha;
    return pixel;
  }

  bool has_alpha() const { return (header_.flags & 15) != 0; }

  // Must stay before `header_`, which is read from it during construction and leaves it just
  // behind the header.
  ByteReader input_;
  const Header header_;
  std::vector<Pixel> list_;
  Pixel pixel_;
  uint32_t left_ = 0;  // pixels of the packet
  bool repeats_ = false;
};

}  // namespace

bool is_tga(std::string_view bytes) {
  ByteReader input(bytes);
  return Header(input).makes_sense();
}

Result<Picture> decode_tga(std::string_view bytes) {
  return Decoder(bytes).decode();
}

}  // namespace corvid
