// A file of a repository as it is, as it is staged, or as it was in any commit.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/cancel.h"

namespace corvid {

constexpr size_t git_blob_limit = 24 << 20;

/// The bytes of a file by its path from the top folder on. `revision` is "worktree", "index", "head" or what
/// git calls a commit. Nothing for what isn't there, is larger than the limit, or is no file of its own.
std::optional<std::string> read_git_blob(const std::string& root, const std::string& path,
                                         std::string_view revision, const CancelToken& cancel);

/// Whether git can only take it for the name of a commit.
bool is_safe_revision(std::string_view text);

}  // namespace corvid
