// Which repository a folder belongs to.
#pragma once

#include <optional>
#include <string>

#include "base/cancel.h"

namespace corvid {

/// The top folder of the repository that holds the folder, as git writes it. A repository's own settings
/// can't lead elsewhere.
std::optional<std::string> find_git_toplevel(const std::string& folder, const CancelToken& cancel);

struct RepositoryLocation {
  /// The folder itself; for the top folder of a linked worktree the main checkout's.
  std::string root;
  std::optional<std::string> branch;
  bool linked_worktree = false;
  bool is_top_level = false;
  /// Nobody works there: a bare repository's worktrees have no checkout that they belong to.
  bool root_is_git_folder = false;
};

/// Never fails: without git or a repository, the folder stands for itself.
RepositoryLocation locate_repository(const std::string& folder, const CancelToken& cancel);
/// The same, up to a minute old.
RepositoryLocation cached_repository_location(const std::string& folder, const CancelToken& cancel);
/// The git folder that all checkouts of the folder's repository share; empty without one.
std::string common_git_folder(const std::string& folder, const CancelToken& cancel);
/// Whether a checkout and a repository's common git folder name each other. Only one of them may come from
/// somebody else's hands, and name any folder.
bool is_checkout_of(const std::string& checkout, const std::string& common_git_folder,
                    const CancelToken& cancel);

/// For whoever adds or removes a worktree.
void clear_repository_cache();

/// What all folders of a project have in common, from its root: the place that it leads to.
std::string project_key_for_root(const std::string& root);

}  // namespace corvid
