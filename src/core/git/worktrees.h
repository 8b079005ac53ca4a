// Checkouts of one repository side by side, each in a folder and with a branch of its own.
#pragma once

#include "base/cancel.h"
#include "base/record.h"

namespace corvid {

struct WorktreeInfo {
  std::string path;
  std::optional<std::string> branch;
  std::optional<std::string> head;  // the commit's id
  bool is_main = false;
  bool bare = false;
  bool half_made = false;  // its creation or removal was killed; not in its JSON
  static const FieldList fields;
};

/// Empty when the folder belongs to no repository. The list comes from files in it, which may name any
/// folder: see is_checkout_of.
std::vector<WorktreeInfo> list_git_worktrees(const std::string& folder, const CancelToken& cancel);

/// Where the worktree for a branch belongs: beside the repository's top folder. Something may be there
/// already.
std::string worktree_path(const std::string& top, std::string_view branch);

/// Whether git takes the name for a branch and for nothing else.
bool is_branch_name(const std::string& folder, const std::string& name, const CancelToken& cancel);

/// Checks the branch out in a new folder. One that only a remote has follows that, and one that nobody has
/// begins at the current commit.
Result<> add_git_worktree(const std::string& folder, const std::string& path, const std::string& branch,
                          const CancelToken& cancel);

enum class Loss : uint8_t { refused, accepted };

/// Removes the folder with all that is in it. Unless loss is accepted, git refuses when there are changes.
Result<> remove_git_worktree(const std::string& folder, const WorktreeInfo& worktree, Loss loss,
                             const CancelToken& cancel);

}  // namespace corvid
