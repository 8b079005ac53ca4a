#include "core/files/listing.h"

#include <algorithm>

#include "base/text.h"
#include "base/time.h"
#include "core/files/kinds.h"
#include "core/files/rules.h"
#include "os/file.h"
#include "os/path.h"
#include "os/remote_disks.h"

namespace corvid {

constexpr Field file_entry_fields[]{field<&FileEntry::name>("name"), field<&FileEntry::is_dir>("isDir"),
                                    field<&FileEntry::size>("size"), field<&FileEntry::modified>("modified")};
constexpr FieldList FileEntry::fields = file_entry_fields;

constexpr Field directory_listing_fields[]{field<&DirectoryListing::entries>("entries"),
                                           field<&DirectoryListing::path>("path")};
constexpr FieldList DirectoryListing::fields = directory_listing_fields;

constexpr Field file_meta_fields[]{field<&FileMeta::size>("size"), field<&FileMeta::mtime>("mtime"),
                                   field<&FileMeta::language>("language"), field<&FileMeta::mime>("mime"),
                                   field<&FileMeta::preview_kind>("previewKind", Presence::or_null)};
constexpr FieldList FileMeta::fields = file_meta_fields;

Result<DirectoryListing> list_directory(const std::string& folder, bool include_noise) {
  const auto info = file_info(folder);
  if (!info) return fail(info.error().kind, "stat {}: {}", to_utf8(folder), info.error().message);
  if (info->kind != FileKind::folder) return fail("Not a directory");
  DirectoryListing listing{.path = to_utf8(folder)};
  const std::vector<FolderEntry> entries = TRY(list_folder(folder));
  const RemoteDisks disks;
  for (const FolderEntry& entry : entries) {
    if (entry.name == ".git" || entry.name == ".DS_Store") continue;
    if (!include_noise && is_noise_name(entry.name)) continue;
    if (!disks.answer(folder, entry)) continue;
    const auto target = file_info(join_path(folder, entry.name));
    if (!target) continue;
    const bool is_dir = target->kind == FileKind::folder;
    listing.entries.push_back({.name = to_utf8(entry.name),
                               .is_dir = is_dir,
                               .size = is_dir ? 0 : target->size,
                               .modified = format_iso_time(target->modified_ms)});
  }
  std::ranges::stable_sort(listing.entries, [](const FileEntry& a, const FileEntry& b) {
    return a.is_dir != b.is_dir ? a.is_dir : a.name < b.name;
  });
  return listing;
}

std::string path_meant_by(const std::string& shown) {
  constexpr std::string_view no_text = "\uFFFD";
  if (!shown.starts_with('/') || !shown.contains(no_text)) return shown;
  std::string path;
  for (const std::string_view name : split(std::string_view(shown).substr(1), '/')) {
    std::vector<FolderEntry> entries;
    if (name.contains(no_text)) entries = list_folder(path + '/').value_or(entries);
    std::erase_if(entries, [&](const FolderEntry& entry) { return to_utf8(entry.name) != name; });
    path += '/';
    path += entries.size() == 1 ? entries[0].name : name;
  }
  return path;
}

Result<FileMeta> read_file_meta(const std::string& path) {
  const FileInfo info = TRY(file_info(path));
  const std::string extension = file_extension(path);
  return FileMeta{
      .size = info.size,
      .mtime = format_iso_time(info.modified_ms),
      .language = std::string(language_for_path(path)),
      .mime = std::string(mime_type_for_path(path).value_or("text/plain")),
      .preview_kind = extension == "docx" || extension == "pdf" ? std::optional(extension) : std::nullopt};
}

std::optional<FileStat> file_stat_or_none(const std::string& path) {
  const auto info = file_info(path);
  if (!info) return std::nullopt;
  return FileStat{info->size, format_iso_time(info->modified_ms)};
}

}  // namespace corvid
