#include "core/files/kinds.h"

#include "base/text.h"
#include "os/path.h"

namespace corvid {
namespace {

struct MimeType {
  std::string_view extension;
  std::string_view type;
};
constexpr MimeType mime_types[] = {
    {"png", "image/png"},
    {"jpg", "image/jpeg"},
    {"jpeg", "image/jpeg"},
    {"gif", "image/gif"},
    {"svg", "image/svg+xml"},
    {"bmp", "image/bmp"},
    {"ico", "image/x-icon"},
    {"webp", "image/webp"},
    {"avif", "image/avif"},
    {"mp3", "audio/mpeg"},
    {"wav", "audio/wav"},
    {"ogg", "audio/ogg"},
    {"oga", "audio/ogg"},
    {"opus", "audio/ogg"},
    {"m4a", "audio/mp4"},
    {"aac", "audio/aac"},
    {"flac", "audio/flac"},
    {"weba", "audio/webm"},
    {"mp4", "video/mp4"},
    {"m4v", "video/mp4"},
    {"mov", "video/quicktime"},
    {"ogv", "video/ogg"},
    {"webm", "video/webm"},
    {"pdf", "application/pdf"},
    {"docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"},
};

/// In small letters; empty for names without one, such as ".bashrc".
std::string extension_of(std::string_view path) {
  const std::string name = file_name(path);
  const size_t dot = name.rfind('.');
  return dot == name.npos || dot == 0 ? "" : to_lower_ascii(std::string_view(name).substr(dot + 1));
}

}  // namespace

std::optional<std::string_view> mime_type_for_path(std::string_view path) {
  const auto type = std::ranges::find(mime_types, extension_of(path), &MimeType::extension);
  return type == std::end(mime_types) ? std::nullopt : std::optional(type->type);
}

}  // namespace corvid
