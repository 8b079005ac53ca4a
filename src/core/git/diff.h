// The changes of one file, as a patch or as a word that says why there is none.
#pragma once

#include "base/cancel.h"
#include "base/record.h"

namespace corvid {

struct GitFileDiff {
  bool supported = false;  // there is a patch
  std::string kind;        // "text", "binary", "no_changes", "too_large", "directory", "unsupported"
  std::optional<std::string> status;  // as in GitFileStatus
  std::optional<std::string> patch;
  uint64_t additions = 0;
  uint64_t deletions = 0;
  bool truncated = false;
  static const FieldList fields;
};

enum class Whitespace : uint8_t { counts, ignored };

struct GitDiffOptions {
  std::string folder;                        // of the repository or in it
  std::string file;                          // from place_for_git
  std::optional<std::string> original_path;  // of a renamed file, from the top folder on
  std::string scope = "all";                 // "staged", "unstaged"; all others compare with the last commit
  uint32_t context = 3;                      // lines around each change, 500 at most
  Whitespace whitespace = Whitespace::counts;
};
/// Never fails. A link is compared as a link: what it leads to isn't read.
GitFileDiff git_file_diff(const GitDiffOptions& options, const CancelToken& cancel);

constexpr uint32_t max_diff_context = 500;

/// Whether a path, taken from a repository's top folder, can't lead out of it by its text.
bool is_path_in_repository(std::string_view path);

/// One file's part of a patch. Where a folder takes a file's place, or the reverse, git also shows what is in
/// the folder.
std::string patch_of_file(std::string_view patch, const std::string& path);

/// A patch that adds a whole text.
std::string synthesize_new_file_diff(std::string_view path, std::string_view text,
                                     std::string_view mode = "100644");

}  // namespace corvid
