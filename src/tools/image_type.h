// Telling images by their first bytes, whatever their name says.
#pragma once

#include <optional>
#include <string_view>

namespace corvid {

/// "image/jpeg", "image/png", "image/gif", "image/webp" or "image/bmp". Nothing for all else, animated
/// PNGs among it: those are told apart only if the bytes reach as far as their first picture.
std::optional<std::string_view> detect_image_mime(std::string_view bytes);

}  // namespace corvid
