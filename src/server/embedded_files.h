// The web console's files, packed into the program when it is built.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

namespace corvid::server {

struct EmbeddedFile {
  std::string_view path;  // "assets/index.js"
  std::string_view content;
  std::string_view gzipped;  // empty when that form would save little
};

std::optional<EmbeddedFile> find_embedded_file(std::string_view path);
size_t embedded_file_count();

/// The packed block: the number of files, their rows in the order of their paths, then all texts.
/// Places count from the start of the block.
struct PackedText {
  uint32_t place;
  uint32_t size;
};
struct PackedFile {
  PackedText path, content, gzipped;
};

}  // namespace corvid::server
