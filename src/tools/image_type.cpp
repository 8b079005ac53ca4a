/*
 * Tells an image's type from its bytes alone. detect_image_mime() goes through a table of checks
 * and returns the type of the first that agrees. Each check compares a signature; those for PNG
 * and BMP go on to fields behind it, once the length allows.
 */
#include "tools/image_type.h"

#include <algorithm>
#include <cstdint>

namespace corvid {
namespace {

using namespace std::literals;

// The bytes 36 00 00 00 give 0x36, or 54. The caller makes sure that `offset + size` lies within
// the bytes.
uint32_t little_endian(std::string_view bytes, size_t offset, size_t size) {
  uint32_t value = 0;
  for (size_t i = size; i-- > 0;) value = value << 8 | static_cast<unsigned char>(bytes[offset + i]);
  return value;
}

bool is_jpeg(std::string_view bytes) {
  return bytes.starts_with("\xFF\xD8\xFF"sv) && !(bytes.size() > 3 && bytes[3] == '\xF7');
}

bool is_still_png(std::string_view bytes) {
  if (bytes.size() < 16 || !bytes.starts_with("\x89PNG\r\n\x1A\n\0\0\0\x0DIHDR"sv)) return false;
  // Goes from chunk to chunk: 4 bytes of length, 4 of type, the data, 4 of checksum. An IHDR with
  // 13 bytes leads from 8 to 8 + 13 + 12 = 33. If the bytes end before an acTL or IDAT, the image
  // counts as still.
  for (uint64_t chunk = 8; chunk + 8 <= bytes.size();) {
    const auto type = bytes.substr(chunk + 4, 4);
    if (type == "acTL") return false;
    if (type == "IDAT") return true;
    uint64_t size = 0;
    for (size_t i = 0; i < 4; ++i) size = size << 8 | static_cast<unsigned char>(bytes[chunk + i]);
    chunk += size + 12;
  }
  return true;
}

bool is_gif(std::string_view bytes) {
  return bytes.starts_with("GIF87a") || bytes.starts_with("GIF89a");
}

bool is_webp(std::string_view bytes) {
  return bytes.size() >= 12 && bytes.starts_with("RIFF") && bytes.substr(8, 4) == "WEBP";
}

// Texts begin with "BM", too, so the header has to make sense.
bool is_bmp(std::string_view bytes) {
  if (!bytes.starts_with("BM") || bytes.size() <= 25) return false;
  const uint32_t file_size = little_endian(bytes, 2, 4);
  const uint32_t pixels = little_endian(bytes, 10, 4);
  const uint32_t header = little_endian(bytes, 14, 4);
  if (file_size != 0 && (pixels >= file_size || file_size <= 25)) return false;
  // Pixels lie behind the file header's 14 bytes and the header itself: with a header of 40 they
  // can't begin before 54.
  if (pixels < uint64_t{header} + 14) return false;
  const bool old_header = header == 12;
  if (!old_header && (header < 12 || header > 124 || bytes.size() < 30)) return false;
  const size_t planes = old_header ? 22 : 26;
  const uint32_t depths[] = {1, 4, 8, 16, 24, 32};
  return little_endian(bytes, planes, 2) == 1 &&
         std::ranges::find(depths, little_endian(bytes, planes + 2, 2)) != std::end(depths);
}

constexpr std::pair<bool (*)(std::string_view), std::string_view> types[] = {
    {is_jpeg, "image/jpeg"}, {is_still_png, "image/png"}, {is_gif, "image/gif"},
    {is_webp, "image/webp"}, {is_bmp, "image/bmp"},
};

}  // namespace

std::optional<std::string_view> detect_image_mime(std::string_view bytes) {
  for (const auto& [matches, type] : types)
    if (matches(bytes)) return type;
  return std::nullopt;
}

}  // namespace corvid
