// Which repository a folder belongs to.
#pragma once

#include <optional>
#include <string>

#include "base/cancel.h"
#include "base/result.h"

namespace corvid {

/// The top folder of the repository that holds the folder, as git writes it. A repository's own settings
/// can't lead elsewhere. The error has the kind not_found where there is none, and is otherwise what git
/// says.
Result<std::string> find_git_toplevel(const std::string& folder, const CancelToken& cancel);
/// Why git doesn't open a repository that is there, shortly: it may belong to another user.
std::optional<std::string> git_refusal(const Result<std::string>& top);

/// Where git looks for a file that has this whole path. It follows no link inside a repository: behind one it
/// has only what lay there before. Elsewhere, and in other repositories than the folder's, links lead on.
std::string place_for_git(const std::string& folder, const std::string& file, const CancelToken& cancel);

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
