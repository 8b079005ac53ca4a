/*
 * Looks files up by path in the block that is linked into the program. The rows are read where
 * they lie, and the views that come back point into the block, so they stay valid as long as the
 * program runs.
 */
#include "server/embedded_files.h"

#include <algorithm>
#include <span>

extern "C" const char corvid_packed_files[];

namespace corvid::server {
namespace {

std::span<const PackedFile> packed_files() {
  const auto* count = reinterpret_cast<const uint32_t*>(corvid_packed_files);
  return {reinterpret_cast<const PackedFile*>(count + 1), *count};
}

std::string_view view(const PackedText& text) {
  return {corvid_packed_files + text.place, text.size};
}

}  // namespace

std::optional<EmbeddedFile> find_embedded_file(std::string_view path) {
  const auto files = packed_files();
  // A binary search, which relies on the rows being sorted by path. It stops at the first path not
  // below the wanted one, hence the second comparison.
  const auto file =
      std::ranges::lower_bound(files, path, {}, [](const PackedFile& row) { return view(row.path); });
  if (file == files.end() || view(file->path) != path) return std::nullopt;
  return EmbeddedFile{view(file->path), view(file->content), view(file->gzipped)};
}

size_t embedded_file_count() {
  return packed_files().size();
}

}  // namespace corvid::server
