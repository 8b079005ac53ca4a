#include "core/git/worktrees.h"

#include "base/text.h"
#include "core/git/repository.h"
#include "core/git/run.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {

constexpr Field worktree_info_fields[]{
    field<&WorktreeInfo::path>("path"),
    field<&WorktreeInfo::branch>("branch", Presence::or_null),
    field<&WorktreeInfo::head>("head", Presence::or_null),
    field<&WorktreeInfo::is_main>("isMain"),
    field<&WorktreeInfo::bare>("bare"),
};
constexpr FieldList WorktreeInfo::fields = worktree_info_fields;

namespace {

constexpr std::string_view beside = "-worktrees";

/// A folder name for a branch: every character but ASCII letters, digits and "_-." becomes "-".
std::string sanitize_worktree_name(std::string_view branch) {
  std::string name;
  for (const char c : branch) {
    const auto byte = static_cast<unsigned char>(c);
    if ((byte & 0xc0) == 0x80) continue;  // the rest of a character that has its "-" already
    name += std::isalnum(byte) || c == '_' || c == '-' || c == '.' ? c : '-';
  }
  return name;
}

/// Whether it stands in the folder that is made for the worktrees of that folder's repository, whose files
/// may list any other.
bool is_beside_repository(const std::string& path, const std::string& folder, const CancelToken& cancel) {
  const std::string parent = parent_path(path);
  if (!parent.ends_with(beside)) return false;
  const std::string common = common_git_folder(folder, cancel);
  return !common.empty() && is_checkout_of(parent.substr(0, parent.size() - beside.size()), common, cancel);
}

}  // namespace

std::vector<WorktreeInfo> list_git_worktrees(const std::string& folder, const CancelToken& cancel) {
  std::vector<WorktreeInfo> worktrees;
  const auto output = run_git(folder, {"worktree", "list", "--porcelain", "-z"}, cancel);
  if (!output) return worktrees;
  for (std::string_view line : split(*output, '\0')) {
    if (skip_prefix(line, "worktree "))
      worktrees.push_back({.path = std::string(line), .is_main = worktrees.empty()});
    else if (worktrees.empty())
      continue;
    else if (skip_prefix(line, "HEAD "))
      worktrees.back().head = line;
    else if (skip_prefix(line, "branch "))
      worktrees.back().branch = (skip_prefix(line, "refs/heads/"), line);
    else if (line == "bare")
      worktrees.back().bare = true;
    else if (line == "locked initializing" || line.starts_with("prunable"))
      worktrees.back().half_made = true;
  }
  return worktrees;
}

std::string worktree_path(const std::string& top, std::string_view branch) {
  const std::string path = join_path(top + std::string(beside), sanitize_worktree_name(branch));
  // In other letters, all branches of the same length would have one folder.
  const bool is_ascii =
      std::ranges::all_of(branch, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
  std::string free = path;
  for (int number = 2; !is_ascii && link_info(free); ++number) free = fmt::format("{}-{}", path, number);
  return free;
}

bool is_branch_name(const std::string& folder, const std::string& name, const CancelToken& cancel) {
  return !name.starts_with('-') && run_git(folder, {"check-ref-format", "refs/heads/" + name}, cancel);
}

Result<> add_git_worktree(const std::string& folder, const std::string& path, const std::string& branch,
                          const CancelToken& cancel) {
  const auto exists = [&](const std::string& reference) {
    return run_git(folder, {"rev-parse", "--verify", "--quiet", reference}, cancel).has_value();
  };
  const auto is_there = [&] {
    return link_info(join_path(path, ".git")) &&
           std::ranges::any_of(list_git_worktrees(folder, cancel), [&](const WorktreeInfo& worktree) {
             return !worktree.half_made && same_path(worktree.path, path);
           });
  };
  const auto add = [&](std::vector<std::string> arguments) -> Result<> {
    arguments.insert(arguments.begin(), {"worktree", "add"});
    auto added = change_with_git(folder, arguments, cancel);
    // Git takes away what it couldn't finish. What stays was made, and only somebody's hook has failed.
    if (!added && is_there()) return {};
    return added;
  };
  if (exists("refs/heads/" + branch)) return add({path, branch});
  // "origin/feature" means the branch "feature" that follows it.
  const bool names_remote = exists("refs/remotes/" + branch);
  const std::string name = names_remote ? branch.substr(branch.find('/') + 1) : branch;
  if (names_remote && exists("refs/heads/" + name)) return add({path, name});
  const std::string on_remotes = names_remote ? "refs/remotes/" + branch : "refs/remotes/*/" + name;
  const std::string found =
      ask_git(folder, {"for-each-ref", "--format=%(refname)", on_remotes}, cancel).value_or("");
  if (found.empty()) return add({"-b", branch, path});
  if (!found.contains('\n')) return add({"--track", "-b", name, path, found});
  // Of several remotes, git takes the one that the settings prefer, or none.
  auto added = add({path, name});
  if (added || !added.error().message.contains("invalid reference")) return added;
  return fail("Several remotes have this branch: {}",
              replace_all(replace_all(found, "refs/remotes/", ""), "\n", ", "));
}

Result<> remove_git_worktree(const std::string& folder, const WorktreeInfo& worktree, Loss loss,
                             const CancelToken& cancel) {
  // A removal that was killed has left files, but not the one by which git knows them.
  const bool is_ours = is_beside_repository(worktree.path, folder, cancel);
  if (loss == Loss::accepted && is_ours && !exists(join_path(worktree.path, ".git")))
    TRY(remove_tree(worktree.path));
  std::vector<std::string> arguments{"worktree", "remove"};
  // Once for changes, and again for the lock of a creation that will never end.
  if (loss == Loss::accepted) arguments.insert(arguments.end(), worktree.half_made ? 2 : 1, "--force");
  arguments.push_back(worktree.path);
  TRY(change_with_git(folder, arguments, cancel));
  // With the last one goes the folder that was made for them.
  if (is_ours) (void)remove_folder(parent_path(worktree.path));
  return {};
}

}  // namespace corvid
