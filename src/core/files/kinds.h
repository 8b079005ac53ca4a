// What a file is, by its name alone.
#pragma once

#include <optional>
#include <string_view>

namespace corvid {

/// The type of pictures, sounds, films and documents that a browser shows; nothing for all others.
std::optional<std::string_view> mime_type_for_path(std::string_view path);

}  // namespace corvid
