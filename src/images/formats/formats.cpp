/*
 * Finds the decoder for a picture by looking at its first bytes. A table pairs a test with a
 * decoder, and the search returns the first entry that fits, or null. Icons get a second way in,
 * which hands out a PNG they contain without decoding it.
 */
#include "images/formats.h"

#include "images/formats/decoders.h"

namespace corvid {
namespace {

using namespace std::literals;

constexpr std::string_view png_start = "\x89PNG\r\n\x1A\n";

bool is_icon(std::string_view bytes) {
  // The suffix keeps the zeros; a plain literal would end at the first.
  return bytes.starts_with("\0\0\1\0"sv);
}

// The order matters: is_tga has no mark to go by and stays last, so that clear marks win.
constexpr PictureFormat formats[] = {
    {[](std::string_view bytes) { return bytes.starts_with("BM"); }, decode_bmp},
    {is_icon, decode_icon},
    {[](std::string_view bytes) {
       return bytes.size() > 2 && bytes[0] == 'P' && bytes[1] >= '1' && bytes[1] <= '7';
     },
     decode_pnm},
    {[](std::string_view bytes) { return bytes.starts_with("DDS "); }, decode_dds},
    {[](std::string_view bytes) { return bytes.starts_with("#?RADIANCE") || bytes.starts_with("#?RGBE"); },
     decode_hdr},
    {[](std::string_view bytes) { return bytes.starts_with("\x76\x2F\x31\x01"); }, decode_exr},
    {[](std::string_view bytes) { return bytes.starts_with("farbfeld"); }, decode_farbfeld},
    {[](std::string_view bytes) { return bytes.starts_with("qoif"); }, decode_qoi},
    {is_tga, decode_tga},
};

}  // namespace

const PictureFormat* find_picture_format(std::string_view bytes) {
  for (const PictureFormat& format : formats)
    if (format.matches(bytes)) return &format;
  return nullptr;
}

// The result is a part of `bytes` and lives no longer than they do. Nothing is returned if the
// largest picture is a bitmap, even when a smaller one is a PNG.
std::optional<std::string_view> find_png_in_icon(std::string_view bytes) {
  if (!is_icon(bytes)) return std::nullopt;
  const auto largest = find_largest_in_icon(bytes);
  if (!largest || !largest->starts_with(png_start)) return std::nullopt;
  return *largest;
}

}  // namespace corvid
