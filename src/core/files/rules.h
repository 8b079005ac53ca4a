// What the file browser may touch, and how entries may be called.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

namespace corvid {

/// The longest text that is edited in the browser, in bytes.
inline constexpr size_t text_edit_limit = 4 << 20;

/// The name without white space around it, if an entry can be called so.
Result<std::string> validate_file_name(std::string_view name);

/// ".git" in any case, also with dots and blanks behind it, which some file systems drop.
bool is_git_name(std::string_view name);
/// Fails when the path ends in such a name, or holds one anywhere.
Result<> refuse_git_entry(const std::string& path);
Result<> refuse_git_in_path(const std::string& path);

/// Fails for a repository whose linked worktrees lie inside it: they would lose it when it moves.
Result<> refuse_worktree_source(const std::string& folder);

/// Folders of tools and builds, which listings leave out.
bool is_noise_name(std::string_view name);

}  // namespace corvid
