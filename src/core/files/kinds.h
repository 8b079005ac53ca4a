// What files are, by their names: languages to highlight, and types that browsers show by themselves.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace corvid {

/// The name of a highlighting mode; "text" when there is none. By the file's name, else by its extension.
std::string_view language_for_path(std::string_view path);
/// The same; where the name tells nothing, what the text begins with may.
std::string_view detect_language(std::string_view path, std::string_view text);

/// Of pictures, sounds, films and documents; nothing for all others.
std::optional<std::string_view> mime_type_for_path(std::string_view path);
/// The same, or "application/octet-stream".
std::string_view content_type_for_path(std::string_view path);

/// What follows the last dot of a file's name, in lower case. ".bashrc" has none.
std::string file_extension(std::string_view path);

}  // namespace corvid
