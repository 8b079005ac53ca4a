// What the file browser shows of folders and files without reading the files.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/record.h"
#include "base/result.h"

namespace corvid {

struct FileEntry {
  std::string name;
  bool is_dir = false;
  uint64_t size = 0;     // 0 for folders
  std::string modified;  // "2026-12-31T09:05:00.123Z"
  static const FieldList fields;
};

struct DirectoryListing {
  std::vector<FileEntry> entries;
  std::string path;
  static const FieldList fields;
};
/// Folders first, then by name. Links count as what they lead to; those that lead nowhere are left out, as
/// are `.git` and, without `include_noise`, the folders of tools and builds.
Result<DirectoryListing> list_directory(const std::string& folder, bool include_noise);

/// Pages can't say a name that isn't UTF-8, and send it as it is shown. Answers the path that is meant:
/// another one when exactly one entry shows so.
std::string path_meant_by(const std::string& shown);

struct FileMeta {
  uint64_t size = 0;
  std::string mtime;
  std::string language;
  std::string mime;
  std::optional<std::string> preview_kind;  // "docx" or "pdf"
  static const FieldList fields;
};
Result<FileMeta> read_file_meta(const std::string& path);

struct FileStat {
  uint64_t size;
  std::string modified;

  bool operator==(const FileStat&) const = default;
};
std::optional<FileStat> file_stat_or_none(const std::string& path);

}  // namespace corvid
