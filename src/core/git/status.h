// What has changed in a repository since the last commit, and which files git doesn't know yet.
#pragma once

#include <span>

#include "base/cancel.h"
#include "base/record.h"

namespace corvid {

struct GitFileStatus {
  std::string file_path;
  std::string status;                        // "modified", "conflict", ...
  std::string code;                          // its letter
  std::string index_status;                  // as git says it
  std::string worktree_status;               // as git says it
  std::optional<std::string> original_path;  // of a renamed file, from the top folder on
  std::string kind;                          // "directory" stands for the new files in it, else "file"
  static const FieldList fields;
};

struct GitStatus {
  bool is_git_repository = false;
  std::optional<std::string> repository_root;
  std::optional<std::string> refusal;  // what git says when it doesn't open the repository
  std::optional<std::string> branch;
  std::optional<std::string> upstream;
  uint32_t ahead = 0;
  uint32_t behind = 0;
  // These count all files, `files` may have fewer.
  uint32_t staged_count = 0;
  uint32_t unstaged_count = 0;
  uint32_t untracked_count = 0;
  uint32_t conflicts_count = 0;
  std::vector<GitFileStatus> files;
  bool files_truncated = false;  // also when git couldn't tell them
  bool untracked_truncated = false;
  uint64_t additions = 0;
  uint64_t deletions = 0;
  static const FieldList fields;
};

enum class LineTotals : uint8_t { left_out, counted };

/// Never fails: what git can't say is missing.
GitStatus git_status(const std::string& folder, LineTotals totals, const CancelToken& cancel);

struct UntrackedFiles {
  std::vector<GitFileStatus> files;
  bool truncated = false;
};
/// The new files below a folder, 500 at most. Both paths have no links in them.
UntrackedFiles list_untracked_files(const std::string& root, const std::string& folder, uint64_t limit,
                                    const CancelToken& cancel);

/// A changed file as git's status names it.
struct PorcelainEntry {
  std::string path;  // from the top folder on
  std::string index;
  std::string worktree;
  std::optional<std::string> original_path = {};
  bool is_directory = false;
};
/// Takes the first record away, and what belongs to it. Nothing when it is no file.
std::optional<PorcelainEntry> parse_porcelain_entry(std::span<const std::string>& records);

struct GitFileState {
  std::string_view status;
  std::string_view code;
};
GitFileState classify_git_status(std::string_view index, std::string_view worktree);

}  // namespace corvid
