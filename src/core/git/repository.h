// Runs git, and tells which repository a folder belongs to.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/cancel.h"
#include "base/result.h"

namespace corvid {

/// What git prints, as text. It gets 12 seconds, no input and no secrets of ours. Fails with "git command
/// failed" when git does.
Result<std::string> run_git(const std::string& folder, const std::vector<std::string>& arguments,
                            const CancelToken& cancel);

struct CappedGitOutput {
  std::string text;
  bool truncated = false;
};
/// The same for what may grow large: git is ended when it has printed `limit` bytes.
Result<CappedGitOutput> run_git_capped(const std::string& folder, const std::vector<std::string>& arguments,
                                       size_t limit, const CancelToken& cancel);
/// The records of what git prints with -z, without one that was cut off.
std::vector<std::string> split_nul_records(const CappedGitOutput& output);

/// The top folder of the repository that holds the folder, as git writes it.
std::optional<std::string> find_git_toplevel(const std::string& folder, const CancelToken& cancel);

struct RepositoryLocation {
  /// The folder itself; for the top folder of a linked worktree the main checkout's.
  std::string root;
  std::optional<std::string> branch;
  bool linked_worktree = false;
  bool is_top_level = false;
};

/// Never fails: without git or a repository, the folder stands for itself.
RepositoryLocation locate_repository(const std::string& folder, const CancelToken& cancel);
/// The same, up to a minute old.
RepositoryLocation cached_repository_location(const std::string& folder, const CancelToken& cancel);
/// What that answers without asking git.
std::optional<RepositoryLocation> known_repository_location(const std::string& folder);
/// For whoever adds or removes a worktree.
void clear_repository_cache();

/// What all folders of a project have in common, from its root: the place that it leads to.
std::string project_key_for_root(const std::string& root);

}  // namespace corvid
