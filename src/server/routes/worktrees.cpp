// Checkouts side by side: list them, make one for a branch, remove one.
#include "core/git/worktrees.h"

#include "base/text.h"
#include "core/git/repository.h"
#include "http/body.h"
#include "http/query.h"
#include "os/file.h"
#include "os/path.h"
#include "server/routes/routes.h"

namespace corvid::server {
namespace {

struct AddWorktreeBody {
  std::string cwd;
  std::string branch;
  static const FieldList fields;
};
constexpr Field add_worktree_body_fields[]{
    field<&AddWorktreeBody::cwd>("cwd"),
    field<&AddWorktreeBody::branch>("branch"),
};
constexpr FieldList AddWorktreeBody::fields = add_worktree_body_fields;

struct RemoveWorktreeBody {
  std::string cwd;
  std::string path;
  std::optional<bool> force;
  static const FieldList fields;
};
constexpr Field remove_worktree_body_fields[]{
    field<&RemoveWorktreeBody::cwd>("cwd"),
    field<&RemoveWorktreeBody::path>("path"),
    field<&RemoveWorktreeBody::force>("force"),
};
constexpr FieldList RemoveWorktreeBody::fields = remove_worktree_body_fields;

/// Files that came with a folder may name any other as its worktree: only those that belong together open.
void allow_worktrees(AppState& state, const std::string& folder, const std::vector<WorktreeInfo>& worktrees,
                     const CancelToken& cancel) {
  const std::string common = common_git_folder(folder, cancel);
  const auto top = find_git_toplevel(folder, cancel);
  if (!top || !is_checkout_of(*top, common, cancel)) return;
  for (const WorktreeInfo& worktree : worktrees)
    if (is_checkout_of(worktree.path, common, cancel)) add_allowed_root(state.workspace_roots, worktree.path);
}

/// They may also name any repository as the folder's own, which must not change from here.
std::optional<http::Response> refuse_foreign_repository(const AppState& state, const std::string& folder,
                                                        const CancelToken& cancel) {
  const std::string common = common_git_folder(folder, cancel);
  const auto top = find_git_toplevel(folder, cancel);
  if (common.empty() || path_within_allowed_roots(state.workspace_roots, common) ||
      (top && is_checkout_of(*top, common, cancel)))
    return std::nullopt;
  return json_error_response(403, "The repository of this folder is in one that isn't open: " + common);
}

/// Whoever waited for it sees what the one before has made. Other repositories have turns of their own.
/// Nothing when the program ends.
std::optional<Turns::Turn> take_turn(LastingChanges& changes, const std::string& folder) {
  return changes.worktrees.take(absolute_normalized_path(common_git_folder(folder, changes.end)),
                                changes.end);
}

http::Response list_worktrees(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<ProjectQuery>(request));
  if (!query.cwd) return json_error_response(400, "cwd is required");
  if (!path_str_within_allowed_roots(state.workspace_roots, *query.cwd)) return access_denied();
  const RepositoryLocation location = locate_repository(*query.cwd, request.gone);
  const auto worktrees = list_git_worktrees(*query.cwd, request.gone);
  allow_worktrees(state, *query.cwd, worktrees, request.gone);
  const auto current = std::ranges::find_if(
      worktrees, [&](const WorktreeInfo& worktree) { return same_path(worktree.path, *query.cwd); });
  JsonObject answer{{"projectRoot", location.root},
                    {"projectKey", project_key_for_root(location.root)},
                    {"isGit", !worktrees.empty()},
                    {"isTopLevel", location.is_top_level},
                    {"currentWorktreePath", current == worktrees.end() ? Json() : Json(current->path)},
                    {"worktrees", to_json(worktrees)}};
  if (worktrees.empty())
    if (const auto refusal = git_refusal(find_git_toplevel(*query.cwd, request.gone)))
      answer["refusal"] = *refusal;
  return json_response(std::move(answer));
}

http::Response refuse_branch_in_use(const WorktreeInfo& worktree) {
  return detailed_error_response(
      409, {{"error", fmt::format("Branch {} is already checked out in {}", *worktree.branch, worktree.path)},
            {"code", "branch_in_use"},
            {"branch", *worktree.branch},
            {"worktreePath", worktree.path}});
}

http::Response add_worktree(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<AddWorktreeBody>(request));
  if (!path_str_within_allowed_roots(state.workspace_roots, body.cwd)) return access_denied();
  const std::string branch(trim(body.branch));
  if (branch.empty()) return json_error_response(400, "Branch name is required");

  const CancelToken& end = state.lasting_changes.end;
  const auto top = find_git_toplevel(body.cwd, end);
  if (!top) return json_error_response(400, top.error().message);
  if (auto refusal = refuse_foreign_repository(state, body.cwd, end)) return *std::move(refusal);
  const auto turn = take_turn(state.lasting_changes, body.cwd);
  if (!turn) return internal_error_response(fail_cancelled().error());
  const auto worktrees = list_git_worktrees(body.cwd, end);
  const auto holder = std::ranges::find(worktrees, branch, &WorktreeInfo::branch);
  if (holder != worktrees.end()) return refuse_branch_in_use(*holder);
  const std::string path = worktree_path(*top, branch);
  if (link_info(path)) return json_error_response(400, "Directory already exists: " + path);
  if (!is_branch_name(*top, branch, end))
    return json_error_response(400, "Not a valid branch name: " + branch);
  const std::string parent = parent_path(path);
  if (const auto created = create_folders(parent); !created) return internal_error_response(created.error());
  if (const auto added = add_git_worktree(*top, path, branch, end); !added) {
    (void)remove_folder(parent);  // goes only when there is nothing else in it
    return json_error_response(400, added.error().message);
  }
  clear_repository_cache();
  add_allowed_root(state.workspace_roots, path);
  return json_response({{"path", path}, {"branch", branch}});
}

/// Whether git wouldn't remove a worktree because something in it would be lost.
bool is_loss(std::string_view message) {
  return message.contains("contains modified or untracked files") || message.contains("is dirty") ||
         to_lower_ascii(message).contains("containing submodules");
}

http::Response remove_worktree(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<RemoveWorktreeBody>(request));
  if (!path_str_within_allowed_roots(state.workspace_roots, body.cwd)) return access_denied();

  const CancelToken& end = state.lasting_changes.end;
  if (auto refusal = refuse_foreign_repository(state, body.cwd, end)) return *std::move(refusal);
  const auto turn = take_turn(state.lasting_changes, body.cwd);
  if (!turn) return internal_error_response(fail_cancelled().error());
  const auto worktrees = list_git_worktrees(body.cwd, end);
  const auto worktree = std::ranges::find_if(
      worktrees, [&](const WorktreeInfo& listed) { return same_path(listed.path, body.path); });
  if (worktree == worktrees.end()) return json_error_response(400, "Not a worktree of this repository");
  if (worktree->is_main) return json_error_response(400, "Cannot remove the main worktree");
  const Loss loss = body.force.value_or(false) ? Loss::accepted : Loss::refused;
  const auto removed = remove_git_worktree(body.cwd, *worktree, loss, end);
  const bool is_half_made = worktree->half_made && loss == Loss::refused;
  if (!removed && (is_half_made || is_loss(removed.error().message)))
    return detailed_error_response(409, {{"error", removed.error().message}, {"dirty", true}});
  if (!removed) return json_error_response(400, removed.error().message);
  clear_repository_cache();
  return json_response({{"success", true}});
}

constexpr Route rows[] = {
    {"GET", "/api/worktrees", list_worktrees},
    {"POST", "/api/worktrees", add_worktree},
    {"DELETE", "/api/worktrees", remove_worktree},
};

}  // namespace

const std::span<const Route> worktrees_routes = rows;

}  // namespace corvid::server
