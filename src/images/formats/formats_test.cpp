/*
 * Builds small files of the supported formats in memory and decodes them by the same search that
 * callers use. Helpers write numbers, pixels and headers byte by byte, except for OpenEXR, where
 * the library writes the file. good_pictures joins them to cases with the expected picture, and
 * both tests run through that list: one compares the result and cuts the file short, the other
 * overwrites single bytes.
 */
#include "images/formats.h"

#include <ImfIO.h>
#include <ImfRgbaFile.h>
#include <gmock/gmock.h>

namespace corvid {
namespace {

using namespace std::literals;

// Without a fourth number a pixel is opaque, so `black` differs from `clear` in alpha alone.
constexpr Pixel red{255, 0, 0}, green{0, 255, 0}, blue{0, 0, 255}, yellow{255, 255, 0}, cyan{0, 255, 255},
    magenta{255, 0, 255}, white{255, 255, 255}, black{}, clear{0, 0, 0, 0};
const std::vector<Pixel> colours{red, green, blue, yellow, cyan, magenta, white, black};
// What most fixtures show: the colours in a row, and below it the same backwards.
const Picture usual{8,
                    2,
                    {red, green, blue, yellow, cyan, magenta, white, black, black, white, magenta, cyan,
                     yellow, blue, green, red}};

// Lowest byte first; the cast drops the higher bits. Negative numbers work as well: -2 in four
// bytes is FE FF FF FF.
std::string little(uint64_t value, size_t size) {
  std::string bytes;
  for (size_t i = 0; i < size; ++i, value >>= 8) bytes += static_cast<char>(value);
  return bytes;
}

std::string big(uint64_t value, size_t size) {
  std::string bytes = little(value, size);
  return {bytes.rbegin(), bytes.rend()};
}

// Letters other than r, g and b stand for alpha.
std::string channels_of(const Pixel& pixel, std::string_view order) {
  std::string bytes;
  for (const char channel : order)
    bytes += static_cast<char>(channel == 'r'   ? pixel.red
                               : channel == 'g' ? pixel.green
                               : channel == 'b' ? pixel.blue
                                                : pixel.alpha);
  return bytes;
}

std::string usual_pixels(std::string_view order) {
  std::string bytes;
  for (const Pixel& pixel : usual.pixels) bytes += channels_of(pixel, order);
  return bytes;
}

std::string list_of_colours(std::string_view order) {
  std::string bytes;
  for (const Pixel& colour : colours) bytes += channels_of(colour, order);
  return bytes;
}

// A bitmap 8 pixels wide without file header, as icons contain it. A negative height means that
// the top row comes first.
std::string bitmap(int height, int depth, int layout, const std::string& colours_or_masks,
                   const std::string& pixels) {
  // Up to 8 bits the string is a list of colours with four bytes each, and its length gives the
  // count. Above that it holds masks, which are not counted.
  const size_t count = depth > 8 ? 0 : colours_or_masks.size() / 4;
  return little(40, 4) + little(8, 4) + little(static_cast<uint64_t>(height), 4) + little(1, 2) +
         little(static_cast<uint64_t>(depth), 2) + little(static_cast<uint64_t>(layout), 4) + little(0, 12) +
         little(count, 4) + little(0, 4) + colours_or_masks + pixels;
}

std::string bmp(int height, int depth, int layout, const std::string& colours_or_masks,
                const std::string& pixels) {
  // The pixels begin behind 14 bytes of file header, 40 of bitmap header and the colours or masks,
  // hence 54.
  return "BM" + little(0, 8) + little(54 + colours_or_masks.size(), 4) +
         bitmap(height, depth, layout, colours_or_masks, pixels);
}

std::string icon(const std::string& content) {
  // An entry of 1 by 1 whose place, 9999, lies outside the file. Decoding succeeds only if the
  // larger entry is chosen.
  const std::string small = little(0x0101, 8) + little(1, 4) + little(9999, 4);  // is not looked at
  // 8 wide and 2 high. The content begins at 38, behind 6 bytes of header and two entries of 16.
  const std::string entry = "\x8\x2"s + little(0, 6) + little(content.size(), 4) + little(38, 4);
  return little(0x10000, 4) + little(2, 2) + small + entry + content;
}

std::string tga(int type, int depth, int flags, const std::string& list, const std::string& pixels) {
  // Files with a list also carry an identifier, so that stepping over it is tested too.
  const std::string id = list.empty() ? "" : "id";
  // The type is written as three bytes, which also sets the two behind it, the start of the list,
  // to zero. A list has three bytes for each colour.
  return little(id.size(), 1) + little(list.empty() ? 0 : 1, 1) + little(static_cast<uint64_t>(type), 3) +
         little(list.size() / 3, 2) + little(list.empty() ? 0 : 24, 1) + little(0, 4) + little(8, 2) +
         little(2, 2) + little(static_cast<uint64_t>(depth), 1) + little(static_cast<uint64_t>(flags), 1) +
         id + list + pixels;
}

// Without a name the picture is 8 wide and plain, with one it is 4 wide and needs a single block.
// The height is 2 in both cases, so half of that block lies outside.
std::string dds(int flags, std::string_view name, int depth, const std::string& masks,
                const std::string& pixels) {
  return "DDS " + little(124, 4) + little(0, 4) + little(2, 4) + little(name.empty() ? 8 : 4, 4) +
         little(0, 56) + little(32, 4) + little(static_cast<uint64_t>(flags), 4) +
         (name.empty() ? little(0, 4) : std::string(name)) + little(static_cast<uint64_t>(depth), 4) + masks +
         little(0, 20) + pixels;
}

std::string hdr(int width, const std::string& rows) {
  return "#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 2 +X " + std::to_string(width) + "\n" + rows;
}

// A row of the usual picture whose exponents are one run.
std::string hdr_row(bool backwards) {
  // The mark of the newer runs, followed by the width of 8 in two bytes.
  std::string row = "\2\2\0\x8"s;
  for (const char channel : "rgb"sv) {
    std::string values = list_of_colours({&channel, 1});
    if (backwards) std::ranges::reverse(values);
    // A count up to 128 announces that many single values, here the 8 of one channel.
    row += '\x8' + values;
  }
  // 0x88 is 128 + 8: the next byte counts eight times. With the exponent 0x81 a value of 255 means
  // light of nearly 2, which ends as 255, while 0 stays black.
  return row + "\x88\x81";
}

// A stream for the library that ends in a string instead of a file.
class Output final : public Imf::OStream {
 public:
  Output() : OStream("test") {}
  void write(const char* data, int size) override {
    // Overwrites what is there and appends the rest, because the library goes back to fill in its
    // table of offsets once the chunks are written.
    bytes.replace(std::min(position, bytes.size()), static_cast<size_t>(size), data,
                  static_cast<size_t>(size));
    position += static_cast<size_t>(size);
  }
  uint64_t tellp() override { return position; }
  void seekp(uint64_t place) override { position = place; }
  std::string bytes;
  size_t position = 0;
};

std::string exr() {
  std::vector<Imf::Rgba> pixels;
  // The channels are just 0 or 1, so the curve between light and bytes cannot blur the comparison.
  for (const Pixel& pixel : usual.pixels)
    pixels.emplace_back(pixel.red / 255.F, pixel.green / 255.F, pixel.blue / 255.F, 1.F);
  Output output;
  {
    // The file is finished when this object is destroyed, so the inner block has to end before the
    // bytes are returned. This compression puts up to 16 rows in a chunk; both rows share one.
    Imf::RgbaOutputFile file(output, Imf::Header(8, 2, 1, {}, 1, Imf::INCREASING_Y, Imf::ZIP_COMPRESSION));
    // The strides count pixels, not bytes: 1 to the next, 8 to the next row.
    file.setFrameBuffer(pixels.data(), 1, 8);
    file.writePixels(2);
  }
  return output.bytes;
}

struct Case {
  std::string name;
  std::string bytes;
  Picture picture = usual;
};

std::vector<Case> good_pictures() {
  // The lower row first and blue before red, as bitmaps and Truevision files store it by default.
  std::string from_bottom;
  for (size_t row : {1, 0})
    for (size_t x = 0; x < 8; ++x) from_bottom += channels_of(usual.pixels[row * 8 + x], "bgr");
  Picture masked = usual;
  // The icon's mask has its rows from the bottom too, so the 0x80 in its second row hides the top
  // left pixel. The height of 4 in that bitmap is twice the 2 rows shown.
  masked.pixels[0] = {255, 0, 0, 0};

  std::string of_16_bits;
  for (const size_t row : {1, 0})
    for (size_t x = 0; x < 8; ++x) {
      const Pixel& pixel = usual.pixels[row * 8 + x];
      // Five, six and five bits, the upper ones of each channel. Yellow becomes 0xF800 | 0x7E0 =
      // 0xFFE0.
      of_16_bits += little((pixel.red & 0xF8U) << 8 | (pixel.green & 0xFCU) << 3 | pixel.blue >> 3, 2);
    }

  // 0xF800 is greater than 0x1F, so the colours between are at the thirds. The byte 0xE4 chooses 0
  // to 3 in turn for the first row, and the zeros behind it choose red.
  const Picture texture{4, 2, {red, blue, {170, 0, 85}, {85, 0, 170}, red, red, red, red}};
  Picture see_through = texture;
  for (size_t i = 0; i < 4; ++i) see_through.pixels[i].alpha = 0;
  const std::string red_and_blue = little(0xF800, 2) + little(0x1F, 2) + "\xE4\0\0\0"s;
  // The levels are 0 and 255. The lowest twelve bits choose level 0 for the first four pixels, the
  // next twelve level 1 for the second row. The remaining zeros fall on rows outside the picture.
  const std::string alpha_runs = "\0\xFF"s + little(0b001001001001000000000000, 6);

  // A new case must need its last byte, since the first test expects failure at any shorter
  // length; bytes to spare at the end would break it. In "Radiance, old" the bytes 1 1 1 1 repeat
  // the pixel before them once, hence red twice.
  return {
      {"true colour", bmp(2, 24, 0, "", from_bottom)},
      {"from the top", bmp(-2, 32, 0, "", usual_pixels("bgra"))},
      {"list of 16", bmp(2, 4, 0, list_of_colours("bgra"), "\x76\x54\x32\x10\x01\x23\x45\x67")},
      {"runs of 8",
       bmp(2, 8, 1, list_of_colours("bgra"), "\1\7\1\6\0\5\5\4\3\2\1\0\1\0\0\0\0\x8\0\1\2\3\4\5\6\7\0\1"s)},
      {"runs of 4",
       bmp(2, 4, 2, list_of_colours("bgra"), "\2\x76\0\6\x54\x32\x10\0\0\0\0\x8\x01\x23\x45\x67\0\1"s)},
      {"16 bits", bmp(2, 16, 3, little(0xF800, 4) + little(0x7E0, 4) + little(0x1F, 4), of_16_bits)},
      {"icon",
       icon(bitmap(4, 4, 0, list_of_colours("bgra"), "\x76\x54\x32\x10\x01\x23\x45\x67\0\0\0\0\x80\0\0\0"s)),
       masked},
      {"portable, as bytes", "P6 # so wide\n8 2\n255\n" + usual_pixels("rgb")},
      {"portable, as text", "P3 2 1 15 15 0 0 0 15 0", {2, 1, {red, green}}},
      {"portable bitmap, as text", "P1\n3 1\n01 1", {3, 1, {white, black, black}}},
      {"portable bitmap, as bytes", "P4\n3 1\n\x60", {3, 1, {white, black, black}}},
      {"portable, of any kind",
       "P7\nWIDTH 1\nHEIGHT 2\nDEPTH 2\nMAXVAL 65535\nTUPLTYPE GRAYSCALE_ALPHA\nENDHDR\n\xFF\xFF\xFF\xFF\0\0\0\0"s,
       {1, 2, {white, clear}}},
      {"Truevision", tga(2, 24, 0, "", from_bottom)},
      {"Truevision, list in runs",
       tga(9, 8, 0x20, list_of_colours("bgr"), "\7\0\1\2\3\4\5\6\7\x81\7\5\5\4\3\2\1\0"s),
       {8,
        2,
        {red, green, blue, yellow, cyan, magenta, white, black, black, black, magenta, cyan, yellow, blue,
         green, red}}},
      {"texture", dds(4, "DXT1", 0, little(0, 16), red_and_blue), texture},
      {"texture with alpha", dds(4, "DXT5", 0, little(0, 16), alpha_runs + red_and_blue), see_through},
      {"plain texture",
       dds(65, "", 32, little(0xFF, 4) + little(0xFF00, 4) + little(0xFF0000, 4) + little(0xFF000000, 4),
           usual_pixels("rgba"))},
      {"Radiance, in runs", hdr(8, hdr_row(false) + hdr_row(true))},
      {"Radiance, old",
       hdr(2, "\xFF\0\0\x81\1\1\1\1\0\xFF\0\x81\0\0\0\0"s),
       {2, 2, {red, red, green, black}}},
      {"OpenEXR", exr()},
      {"farbfeld",
       "farbfeld" + big(2, 4) + big(1, 4) + "\xFF\xFF\0\0\0\0\xFF\xFF\0\0\0\0\0\0\0\0"s,
       {2, 1, {red, clear}}},
      {"quite OK",
       "qoif" + big(7, 4) + big(1, 4) +
           "\4\0\xFE\x0A\x14\x1E\x74\xA5\xA5\xC1\x09\xFF\1\2\3\4\0\0\0\0\0\0\0\1"s,
       {7,
        1,
        {{10, 20, 30}, {11, 19, 28}, {18, 24, 30}, {18, 24, 30}, {18, 24, 30}, {10, 20, 30}, {1, 2, 3, 4}}}},
  };
}

// Files that no format claims fail like those a decoder refuses, so a cut inside the mark counts
// as a failure too.
Result<Picture> decode(std::string_view bytes) {
  const PictureFormat* format = find_picture_format(bytes);
  return format ? format->decode(bytes) : unsupported_picture();
}

TEST(PictureFormats, AreDecodedWholeOrNotAtAll) {
  for (const auto& [name, bytes, picture] : good_pictures()) {
    const auto decoded = decode(bytes);
    // Ends the test here, because the lines below look into the picture.
    ASSERT_TRUE(decoded) << name << ": " << decoded.error().message;
    EXPECT_EQ(std::pair(decoded->width, decoded->height), std::pair(picture.width, picture.height)) << name;
    EXPECT_TRUE(decoded->pixels == picture.pixels) << name;
    // From nothing up to one byte less than the whole. The cut bytes are copied into a string of
    // their own, so the rest of the file does not lie behind them.
    for (size_t size = 0; size < bytes.size(); ++size)
      EXPECT_FALSE(decode(std::string(bytes, 0, size))) << name << ", cut to " << size << " bytes";
  }
}

// Whatever a byte is changed to, it harms nobody.
TEST(PictureFormats, SurviveDamage) {
  for (const auto& [name, bytes, picture] : good_pictures())
    for (size_t i = 0; i < bytes.size(); ++i)
      for (const char value : {'\0', '\x7F', '\xFF'}) {
        // A fresh copy for each change, so that one byte at a time is wrong.
        std::string damaged = bytes;
        damaged[i] = value;
        const auto decoded = decode(damaged);
        // The content is not compared, as a changed byte may still make a valid picture. What has
        // to hold is that the number of pixels fits the size.
        EXPECT_TRUE(!decoded || decoded->pixels.size() == size_t{decoded->width} * decoded->height) << name;
      }
}

}  // namespace
}  // namespace corvid
