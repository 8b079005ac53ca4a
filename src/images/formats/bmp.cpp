// Bitmaps, in files of their own and in icons.
#include <algorithm>
#include <tuple>

#include "images/formats/decoders.h"

namespace corvid {
namespace {

enum Layout : uint32_t { plain = 0, runs_of_8 = 1, runs_of_4 = 2, masked = 3, masked_with_alpha = 6 };

// Sizes have 64 bits so that the lowest 32-bit height can be made positive. After read_header()
// the height is that of the visible picture, and `from_top` keeps what its sign said.
struct Header {
  uint32_t size = 0;
  int64_t width = 0;
  int64_t height = 0;
  bool from_top = false;
  uint32_t depth = 0;
  uint32_t layout = plain;
  uint32_t colours = 0;
  std::array<uint32_t, 4> masks = {};  // red, green, blue, alpha
};

// Reads a bitmap front to back, starting at its header: colours, pixels and, in icons, the bits
// for transparency. Each step relies on the one before having left `input_` right behind its own
// part. decode() can be called once, as it gives the picture away.
class Decoder {
 public:
  Decoder(std::string_view bytes, BitmapPlace place) : bytes_(bytes), place_(place), input_(bytes) {}

  Result<Picture> decode() {
    TRY(read_header());
    read_colours();
    // Counted from the start of the header. Without it, as in icons, the pixels follow the colours
    // directly.
    if (place_.pixels) {
      if (*place_.pixels > bytes_.size()) return damaged_picture();
      input_ = ByteReader(bytes_.substr(*place_.pixels));
    }
    const bool in_runs = header_.layout == runs_of_8 || header_.layout == runs_of_4;
    // Compared with the bytes at hand before memory is taken, so that a short file can't ask for a
    // huge picture. 1000x1000 pixels of 24 bits need 125,000 * 24 = 3,000,000 bytes; what fills up
    // rows isn't counted.
    const uint64_t pixels = static_cast<uint64_t>(header_.width) * static_cast<uint64_t>(header_.height);
    // Two bytes stand for a run of 255 pixels at most.
    if ((in_runs ? pixels / 128 : pixels / 8 * header_.depth) > input_.rest().size())
      return damaged_picture();
    picture_ = TRY(make_picture(header_.width, header_.height));
    if (in_runs)
      read_runs();
    else
      TRY(read_rows());
    // Needs the pixels to be read already, since it looks for an alpha other than 0. Only a
    // picture without any gets its transparency from the icon's extra bits.
    if (!has_alpha()) {
      for (Pixel& each : picture_.pixels) each.alpha = 255;
      if (place_.in_icon) read_transparency();
    }
    // read_runs() and read_transparency() just stop when the input ends, and rely on this to
    // report it.
    if (input_.missed_some()) return damaged_picture();
    return std::move(picture_);
  }

 private:
  Result<> read_header() {
    header_.size = input_.little32();
    const bool old = header_.size == 12;
    if (!old && (header_.size < 40 || header_.size > 124)) return unsupported_picture();
    // The old header has unsigned sides of 16 bits, the later ones signed sides of 32.
    header_.width = old ? input_.little16() : static_cast<int32_t>(input_.little32());
    header_.height = old ? input_.little16() : static_cast<int32_t>(input_.little32());
    header_.from_top = header_.height < 0;
    header_.height = std::abs(header_.height);
    // An icon's header counts the rows of transparency bits too: 64 for a picture 32 high.
    if (place_.in_icon) header_.height /= 2;
    input_.skip(2);
    header_.depth = input_.little16();
    if (!old) {
      header_.layout = input_.little32();
      input_.skip(12);
      header_.colours = input_.little32();
      input_.skip(4);
    }
    read_masks();
    // Comes before check_kind(), which would otherwise judge fields that were never in the file.
    if (header_.width < 0 || input_.missed_some()) return damaged_picture();
    return check_kind();
  }

  // They belong to the header, or stand behind a short one.
  void read_masks() {
    const bool has_masks = header_.layout == masked || header_.layout == masked_with_alpha;
    size_t read = 0;
    if (header_.size >= 52 || has_masks)
      for (; read < 3; ++read) header_.masks[read] = input_.little32();
    if (header_.size >= 56 || header_.layout == masked_with_alpha) header_.masks[read++] = input_.little32();
    // Skips the part of a long header that nothing here uses: with 124 bytes and four masks read,
    // 124 - 40 - 16 = 68. With a header of 40 bytes the masks stand behind it, and nothing is left
    // to skip.
    if (header_.size > 40 + read * 4) input_.skip(header_.size - 40 - read * 4);
    // Without a masked layout, masks in the header were read only to get past them, and the depth
    // decides.
    if (has_masks) return;
    header_.masks = header_.depth == 16 ? std::array<uint32_t, 4>{0x7C00, 0x3E0, 0x1F, 0}
                                        : std::array<uint32_t, 4>{0xFF0000, 0xFF00, 0xFF, 0};
    if (place_.in_icon && header_.depth == 32) header_.masks[3] = 0xFF000000;
  }

  Result<> check_kind() const {
    constexpr uint32_t depths[] = {1, 4, 8, 16, 24, 32};
    if (std::ranges::find(depths, header_.depth) == std::end(depths)) return unsupported_picture();
    switch (header_.layout) {
      case plain:
        return {};
      case runs_of_8:
        return header_.depth == 8 ? Result<>() : damaged_picture();
      case runs_of_4:
        return header_.depth == 4 ? Result<>() : damaged_picture();
      case masked:
      case masked_with_alpha:
        return header_.depth == 16 || header_.depth == 32 ? Result<>() : damaged_picture();
      default:
        return unsupported_picture();
    }
  }

  void read_colours() {
    if (header_.depth > 8) {  // some have colours all the same, as advice for old screens
      // Matters only where the pixels have no offset of their own. 64 bits keep the product from
      // overflowing.
      if (!place_.pixels) input_.skip(uint64_t{header_.colours} * 4);
      return;
    }
    const uint32_t most = 1U << header_.depth;
    // 0 stands for all that the depth allows. The upper bound is 256 at most, which keeps the loop
    // within `colours_`.
    const uint32_t count = header_.colours == 0 ? most : std::min(header_.colours, most);
    for (uint32_t i = 0; i < count; ++i) {
      Pixel& colour = colours_[i];
      colour.blue = input_.byte();
      colour.green = input_.byte();
      colour.red = input_.byte();
      if (header_.size != 12) input_.skip(1);
    }
  }

  // Rows count as they come in the file, usually from the bottom: with a height of 10, row 0 is
  // the picture's row 9.
  Pixel& pixel(uint32_t x, uint32_t y) {
    return picture_.at(x, header_.from_top ? y : picture_.height - 1 - y);
  }

  Result<> read_rows() {
    const uint64_t row_bits = uint64_t{picture_.width} * header_.depth;
    // Rows fill up to four bytes. Five pixels of 24 bits are 120 bits, so 16 bytes, of which the
    // last row needs only 15. Icons need the whole last row, because their transparency bits
    // follow it.
    const uint64_t row_size = (row_bits + 31) / 32 * 4;
    const PixelMasks masks{ChannelMask(header_.masks[0]), ChannelMask(header_.masks[1]),
                           ChannelMask(header_.masks[2]), ChannelMask(header_.masks[3])};
    for (uint32_t y = 0; y < picture_.height; ++y) {
      // Files may end without what only fills up their last row.
      const bool ends_early = y + 1 == picture_.height && !place_.in_icon;
      ByteReader row(input_.take(ends_early ? (row_bits + 7) / 8 : row_size));
      if (input_.missed_some()) return damaged_picture();
      if (header_.depth <= 8)
        read_indexed_row(row, y);
      else
        for (uint32_t x = 0; x < picture_.width; ++x) pixel(x, y) = masks.of(read_value(row));
    }
    return {};
  }

  uint32_t read_value(ByteReader& row) const {
    if (header_.depth == 16) return row.little16();
    if (header_.depth == 32) return row.little32();
    // Two statements, because C++ doesn't fix which operand of | is read first. Blue comes first
    // in the file and ends up lowest, as the default masks expect.
    const uint32_t low = row.little16();
    return low | uint32_t{row.byte()} << 16;
  }

  void read_indexed_row(ByteReader& row, uint32_t y) {
    uint32_t bits = 0;
    for (uint32_t x = 0, left = 0; x < picture_.width; ++x) {
      if (left == 0) {
        bits = row.byte();
        left = 8;
      }
      // The leftmost pixel has the highest bits: at a depth of 4, 0xA3 gives 10 and then 3.
      left -= header_.depth;
      pixel(x, y) = colours_[bits >> left & ((1U << header_.depth) - 1)];
    }
  }

  void read_runs() {
    // Runs may jump over pixels or end early; those keep the first colour.
    std::ranges::fill(picture_.pixels, colours_[0]);
    uint64_t x = 0, y = 0;
    const auto put = [&](uint32_t index) {
      // Runs and jumps may lead beyond the picture. Such pixels are dropped, but `x` still counts
      // them.
      if (x < picture_.width && y < picture_.height)
        pixel(static_cast<uint32_t>(x), static_cast<uint32_t>(y)) = colours_[index];
      ++x;
    };
    // Two pixels share a byte, the left one first.
    const auto index = [&](uint32_t value, uint32_t i) {
      return header_.depth == 8 ? value : i % 2 == 0 ? value >> 4 : value & 15;
    };
    // Each round reads two bytes at least, so the loop ends with the input even if `y` never
    // moves.
    while (y < picture_.height && !input_.missed_some()) {
      const uint32_t count = input_.byte();
      const uint32_t value = input_.byte();
      if (count > 0) {
        for (uint32_t i = 0; i < count; ++i) put(index(value, i));
      } else if (value == 0) {  // end of the row
        x = 0;
        ++y;
      } else if (value == 1) {  // end of the picture
        return;
      } else if (value == 2) {
        x += input_.byte();
        y += input_.byte();
      } else {  // that many as they are, filled up to an even number of bytes
        // At a depth of 4, five pixels take three bytes, and one more is skipped.
        const uint32_t size = header_.depth == 8 ? value : (value + 1) / 2;
        for (uint32_t i = 0, byte = 0; i < value; ++i) {
          if (header_.depth == 8 || i % 2 == 0) byte = input_.byte();
          put(index(byte, i));
        }
        input_.skip(size % 2);
      }
    }
  }

  // Many writers leave it at 0 everywhere, and mean nothing by it.
  bool has_alpha() const {
    return header_.masks[3] != 0 &&
           std::ranges::any_of(picture_.pixels, [](const Pixel& each) { return each.alpha != 0; });
  }

  // Old icons have a bit for each pixel that is transparent.
  void read_transparency() {
    for (uint32_t y = 0; y < picture_.height && !input_.missed_some(); ++y) {
      ByteReader row(input_.take((uint64_t{picture_.width} + 31) / 32 * 4));
      uint32_t bits = 0;
      for (uint32_t x = 0; x < picture_.width; ++x) {
        // Takes a new byte every eight pixels and otherwise shifts, so the current pixel's bit is
        // always the top one.
        bits = x % 8 == 0 ? row.byte() : bits << 1;
        pixel(x, y).alpha = bits & 0x80 ? 0 : 255;
      }
    }
  }

  const std::string_view bytes_;
  const BitmapPlace place_;
  ByteReader input_;
  Header header_;
  std::array<Pixel, 256> colours_ = {};
  Picture picture_;
};

}  // namespace

// Scales without shifting: the mask itself, the largest value under it, times 255.0 / mask is 255.
// An absent channel gets 0 instead of a division by zero.
ChannelMask::ChannelMask(uint32_t mask) : mask_(mask), scale_(mask == 0 ? 0 : 255.0 / mask) {}

Result<Picture> decode_bitmap(std::string_view bytes, BitmapPlace place) {
  return Decoder(bytes, place).decode();
}

Result<Picture> decode_bmp(std::string_view bytes) {
  ByteReader input(bytes);
  input.skip(10);
  // Counted from the start of the file, whose own header takes 14 bytes. An offset of 54 becomes
  // 40, right behind a bitmap header of that size.
  const uint32_t pixels = input.little32();
  if (input.missed_some() || pixels < 14) return damaged_picture();
  return decode_bitmap(input.rest(), {.pixels = pixels - 14});
}

Result<std::string_view> find_largest_in_icon(std::string_view bytes) {
  ByteReader input(bytes);
  input.skip(4);
  std::tuple<uint32_t, uint32_t, uint32_t, uint32_t> largest;  // pixels, bits of each, size, offset
  for (uint32_t count = input.little16(); count > 0 && !input.missed_some(); --count) {
    // 0 stands for 256.
    const uint32_t width = (input.byte() + 255U) % 256 + 1;
    // 0 gives 255 % 256 + 1 = 256, while 16 gives 271 % 256 + 1 = 16.
    const uint32_t height = (input.byte() + 255U) % 256 + 1;
    input.skip(4);
    const uint32_t depth = input.little16();
    const uint32_t size = input.little32();
    // Tuples compare from the left, so the number of pixels decides first and the depth breaks a
    // tie. The offset is read here, as the last field of its entry.
    largest = std::max(largest, {width * height, depth, size, input.little32()});
  }
  const auto [pixels, depth, size, offset] = largest;
  // The offset is checked first, so that the subtraction can't wrap.
  if (input.missed_some() || offset > bytes.size() || size > bytes.size() - offset) return damaged_picture();
  return bytes.substr(offset, size);
}

Result<Picture> decode_icon(std::string_view bytes) {
  return decode_bitmap(TRY(find_largest_in_icon(bytes)), {.in_icon = true});
}

}  // namespace corvid
