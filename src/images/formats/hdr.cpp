// Radiance images: light as three numbers with one exponent.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string>

#include "images/formats/decoders.h"

namespace corvid {
namespace {

using Light = std::array<uint8_t, 4>;  // red, green, blue, and the exponent of all three

std::optional<std::string_view> next_line(std::string_view& text) {
  const size_t end = text.find('\n');
  if (end == std::string_view::npos) return std::nullopt;
  const std::string_view line = text.substr(0, end);
  text.remove_prefix(end + 1);
  return line;
}

// "-Y 480 +X 640": rows from the top, from the left. Hardly anyone writes them otherwise.
std::optional<std::pair<uint32_t, uint32_t>> parse_size(std::string_view line) {
  uint32_t width = 0, height = 0;
  const std::string text(line.substr(0, 64));
  if (std::sscanf(text.c_str(), "-Y %9u +X %9u", &height, &width) != 2) return std::nullopt;
  return std::pair{width, height};
}

// Each of the four bytes has runs of its own.
bool read_new_row(ByteReader& input, std::vector<Light>& row) {
  for (size_t channel = 0; channel < 4; ++channel)
    for (size_t x = 0; x < row.size();) {
      const uint8_t code = input.byte();
      const size_t count = code > 128 ? code - 128U : code;
      if (count == 0 || count > row.size() - x) return false;
      uint8_t value = 0;
      for (size_t i = 0; i < count; ++i) {
        if (i == 0 || code <= 128) value = input.byte();
        row[x++][channel] = value;
      }
    }
  return true;
}

// Whole pixels. One with three ones says how often the last is repeated, in digits of 8 bits.
bool read_old_row(ByteReader& input, std::vector<Light>& row) {
  uint32_t shift = 0;
  for (size_t x = 0; x < row.size() && !input.missed_some();) {
    const Light light{input.byte(), input.byte(), input.byte(), input.byte()};
    if (light[0] != 1 || light[1] != 1 || light[2] != 1) {
      row[x++] = light;
      shift = 0;
      continue;
    }
    const uint64_t count = uint64_t{light[3]} << shift;
    if (x == 0 || shift > 24 || count > row.size() - x) return false;
    std::fill_n(row.begin() + static_cast<ptrdiff_t>(x), count, row[x - 1]);
    x += count;
    shift += 8;
  }
  return true;
}

// By exponent and number.
using Bytes = std::array<std::array<uint8_t, 256>, 256>;
const Bytes& bytes_of_light() {
  static const Bytes bytes = [] {
    Bytes made = {};
    for (int exponent = 1; exponent < 256; ++exponent)
      for (int number = 0; number < 256; ++number)
        made[exponent][number] = byte_of_light(std::ldexp(static_cast<float>(number), exponent - 136));
    return made;
  }();
  return bytes;
}

}  // namespace

uint8_t byte_of_light(float light) {
  if (!(light > 0)) return 0;  // no number either
  if (light >= 1) return 255;
  const float value = light <= 0.0031308F ? light * 12.92F : 1.055F * std::pow(light, 1 / 2.4F) - 0.055F;
  return static_cast<uint8_t>(std::lround(value * 255));
}

Result<Picture> decode_hdr(std::string_view bytes) {
  auto line = next_line(bytes);
  for (; line && !line->empty(); line = next_line(bytes))
    if (line->starts_with("FORMAT=") && !line->ends_with("rgbe")) return unsupported_picture();
  if (line) line = next_line(bytes);
  if (!line) return damaged_picture();
  const auto size = parse_size(*line);
  if (!size) return unsupported_picture();
  const auto [width, height] = *size;
  // Rows in runs begin with four bytes.
  if (height > bytes.size() / 4) return damaged_picture();
  Picture picture = TRY(make_picture(width, height));

  ByteReader input(bytes);
  std::vector<Light> row(width);
  for (uint32_t y = 0; y < height; ++y) {
    const std::string_view rest = input.rest();
    const bool is_new = width >= 8 && width < 32768 && rest.size() > 4 && rest.starts_with("\2\2") &&
                        static_cast<uint8_t>(rest[2]) == width >> 8 &&
                        static_cast<uint8_t>(rest[3]) == (width & 255);
    if (is_new) input.skip(4);
    if (!(is_new ? read_new_row : read_old_row)(input, row) || input.missed_some()) return damaged_picture();
    for (uint32_t x = 0; x < width; ++x) {
      const auto& levels = bytes_of_light()[row[x][3]];
      picture.at(x, y) = {levels[row[x][0]], levels[row[x][1]], levels[row[x][2]]};
    }
  }
  return picture;
}

}  // namespace corvid
