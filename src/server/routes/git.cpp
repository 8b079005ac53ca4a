// What has changed in a repository, and what it was before. All of these only look.
#include "base/text.h"
#include "core/files/kinds.h"
#include "core/files/listing.h"
#include "core/git/blob.h"
#include "core/git/diff.h"
#include "core/git/history.h"
#include "core/git/repositories.h"
#include "core/git/repository.h"
#include "core/git/status.h"
#include "http/query.h"
#include "os/file.h"
#include "os/path.h"
#include "server/routes/routes.h"

namespace corvid::server {
namespace {

/// All that these routes can be asked; each has its keys of it.
struct GitQuery {
  std::optional<std::string> cwd;
  std::optional<std::string> root;
  std::optional<std::string> path;
  std::optional<std::string> old_path;
  std::optional<std::string> scope;
  std::optional<uint32_t> context;
  std::optional<std::string> whitespace;
  std::optional<std::string> stats;
  std::optional<std::string> rev;
  std::optional<std::string> sha;
  std::optional<uint64_t> limit;
  std::optional<uint64_t> skip;
  std::optional<uint64_t> depth;
};
constexpr Field cwd = field<&GitQuery::cwd>("cwd");
constexpr Field root = field<&GitQuery::root>("root");
constexpr Field path = field<&GitQuery::path>("path");
constexpr Field old_path = field<&GitQuery::old_path>("oldPath");
constexpr Field scope = field<&GitQuery::scope>("scope");
constexpr Field context = field<&GitQuery::context>("context");
constexpr Field whitespace = field<&GitQuery::whitespace>("whitespace");
constexpr Field stats = field<&GitQuery::stats>("stats");
constexpr Field rev = field<&GitQuery::rev>("rev");
constexpr Field sha = field<&GitQuery::sha>("sha");
constexpr Field limit = field<&GitQuery::limit>("limit");
constexpr Field skip = field<&GitQuery::skip>("skip");
constexpr Field depth = field<&GitQuery::depth>("depth");

/// Something that must be given, and what is said when it isn't.
struct Needed {
  std::optional<std::string> GitQuery::* value;
  std::string_view complaint;
};

struct GitRoute {
  FieldList keys;
  /// The first is the folder in which git is asked.
  std::span<const Needed> needed;
  http::Response (*answer)(AppState& state, const GitQuery& query, const CancelToken& gone);
  /// What else is a path of the disk. Then the folder may be gone. Where a changed file is, git has to tell
  /// first: those who answer see to it that the place is open.
  enum class Second : uint8_t { nothing, folder, file, changed_file } second = Second::nothing;
};

bool is_given(const std::optional<std::string>& text) {
  return text && !trim(*text).empty();
}

/// What is wrong with a request before git is asked, in the order in which it is told.
std::optional<http::Response> refuse(const AppState& state, const GitRoute& route, const GitQuery& query) {
  const bool alone = route.second == GitRoute::Second::nothing;
  for (const Needed& needed : route.needed)
    if (!is_given(query.*needed.value)) return json_error_response(400, needed.complaint);
  const std::string& folder = *(query.*route.needed[0].value);
  const std::string& second = alone ? folder : *(query.*route.needed[1].value);
  if (!folder.starts_with('/') || !second.starts_with('/'))
    return json_error_response(400,
                               alone ? route.needed[0].complaint : "cwd and path must be absolute paths");
  if (!path_within_allowed_roots(state.workspace_roots, folder)) return access_denied();
  // A link is looked at as a link, wherever it leads.
  const std::string place = route.second == GitRoute::Second::file ? absolute_path_of_name(second)
                                                                   : absolute_normalized_path(second);
  if (route.second != GitRoute::Second::changed_file &&
      !place_within_allowed_roots(state.workspace_roots, place))
    return access_denied();
  if (alone && !is_folder(folder)) return json_error_response(404, "Directory not found");
  return std::nullopt;
}

template <const GitRoute& route>
http::Response serve(AppState& state, http::Request& request) {
  auto query = TRY_OR_ANSWER(http::read_query<GitQuery>(request, route.keys));
  if (route.second != GitRoute::Second::nothing && query.path) query.path = path_meant_by(*query.path);
  if (auto refusal = refuse(state, route, query)) return *std::move(refusal);
  return route.answer(state, query, request.gone);
}

constexpr Needed in_folder[] = {{&GitQuery::cwd, "cwd must be an absolute path"}};
constexpr Needed of_file[] = {{&GitQuery::cwd, "cwd must be an absolute path"},
                              {&GitQuery::path, "path must be an absolute path"}};

Whitespace whitespace_of(const GitQuery& query) {
  return query.whitespace == "ignore" ? Whitespace::ignored : Whitespace::counts;
}

// What has changed.

http::Response answer_status(AppState&, const GitQuery& query, const CancelToken& gone) {
  const bool counts = query.stats == "1" || query.stats == "true";
  return json_response(git_status(*query.cwd, counts ? LineTotals::counted : LineTotals::left_out, gone));
}
constexpr Field status_keys[] = {cwd, stats};
constexpr GitRoute status_route{status_keys, in_folder, answer_status};

http::Response answer_untracked(AppState&, const GitQuery& query, const CancelToken& gone) {
  if (!is_folder(*query.path)) return json_error_response(400, "path must be a directory");
  const auto root = find_git_toplevel(*query.cwd, gone);
  if (!root) return json_error_response(400, root.error().message);
  const std::string top = absolute_normalized_path(*root), folder = absolute_normalized_path(*query.path);
  if (folder != top && !path_is_within(folder, top)) return access_denied();
  const UntrackedFiles untracked = list_untracked_files(top, folder, query.limit.value_or(500), gone);
  return json_response(
      {{"path", *query.path}, {"files", to_json(untracked.files)}, {"truncated", untracked.truncated}});
}
constexpr Field untracked_keys[] = {cwd, path, limit};
constexpr GitRoute untracked_route{untracked_keys, of_file, answer_untracked, GitRoute::Second::folder};

http::Response answer_diff(AppState& state, const GitQuery& query, const CancelToken& gone) {
  const std::string file = place_for_git(*query.cwd, *query.path, gone);
  if (!place_within_allowed_roots(state.workspace_roots, file)) return access_denied();
  return json_response(
      git_file_diff({.folder = *query.cwd,
                     .file = file,
                     .original_path = is_given(query.old_path) ? query.old_path : std::nullopt,
                     .scope = query.scope.value_or("all"),
                     .context = query.context.value_or(3),
                     .whitespace = whitespace_of(query)},
                    gone));
}
constexpr Field diff_keys[] = {cwd, path, scope, context, old_path, whitespace};
constexpr GitRoute diff_route{diff_keys, of_file, answer_diff, GitRoute::Second::changed_file};

// Pictures, in any version.

/// The type of a path that names a picture.
std::optional<std::string> picture_type(const std::string& path) {
  const auto type = mime_type_for_path(path);
  return type && type->starts_with("image/") ? std::optional<std::string>(*type) : std::nullopt;
}

http::Response send_picture(const std::string& top, const std::string& path, std::string_view revision,
                            std::string type, const CancelToken& gone) {
  auto bytes = read_git_blob(top, path, revision, gone);
  return bytes ? project_bytes_response(std::move(type), *std::move(bytes))
               : json_error_response(404, "Blob not found");
}

http::Response answer_blob(AppState&, const GitQuery& query, const CancelToken& gone) {
  const auto type = picture_type(*query.path);
  if (!type) return json_error_response(400, "Not an image");
  const auto root = find_git_toplevel(*query.cwd, gone);
  if (!root) return json_error_response(400, root.error().message);
  if (!is_folder(parent_path(*query.path))) return json_error_response(404, "File not found");
  const std::string top = absolute_normalized_path(*root), file = absolute_path_of_name(*query.path);
  if (file == top || !path_is_within(file, top)) return access_denied();
  return send_picture(top, file.substr(top.size() + 1), query.rev.value_or("worktree"), *type, gone);
}
constexpr Field blob_keys[] = {cwd, path, rev};
constexpr GitRoute blob_route{blob_keys, of_file, answer_blob, GitRoute::Second::file};

http::Response answer_commit_blob(AppState&, const GitQuery& query, const CancelToken& gone) {
  if (!is_safe_revision(*query.rev)) return json_error_response(400, "rev must name a commit");
  const auto type = picture_type(*query.path);
  if (!type) return json_error_response(400, "Not an image");
  const auto root = find_git_toplevel(*query.cwd, gone);
  if (!root) return json_error_response(400, root.error().message);
  return send_picture(*root, *query.path, *query.rev, *type, gone);
}
constexpr Field commit_blob_keys[] = {cwd, rev, path};
constexpr Needed of_commit_blob[] = {{&GitQuery::cwd, "cwd must be an absolute path"},
                                     {&GitQuery::rev, "rev is required"},
                                     {&GitQuery::path, "path is required"}};
constexpr GitRoute commit_blob_route{commit_blob_keys, of_commit_blob, answer_commit_blob};

// What was before.

http::Response answer_history(AppState&, const GitQuery& query, const CancelToken& gone) {
  const auto commits = git_commit_history(*query.cwd, query.limit.value_or(50), query.skip.value_or(0), gone);
  JsonObject answer{{"commits", to_json(commits)}};
  if (commits.empty())
    if (const auto refusal = git_refusal(find_git_toplevel(*query.cwd, gone))) answer["refusal"] = *refusal;
  return json_response(std::move(answer));
}
constexpr Field history_keys[] = {cwd, limit, skip};
constexpr GitRoute history_route{history_keys, in_folder, answer_history};

http::Response answer_commit(AppState&, const GitQuery& query, const CancelToken& gone) {
  const auto details = git_commit_details(*query.cwd, *query.sha, gone);
  return details ? json_response(*details) : json_error_response(404, "Commit not found");
}
constexpr Field commit_keys[] = {cwd, sha};
constexpr Needed of_commit[] = {{&GitQuery::cwd, "cwd must be an absolute path"},
                                {&GitQuery::sha, "sha is required"},
                                {&GitQuery::path, "path is required"}};
constexpr GitRoute commit_route{commit_keys, std::span(of_commit).first(2), answer_commit};

http::Response answer_commit_diff(AppState&, const GitQuery& query, const CancelToken& gone) {
  const auto patch = git_commit_diff({.folder = *query.cwd,
                                      .id = *query.sha,
                                      .path = *query.path,
                                      .original_path = query.old_path,
                                      .context = query.context.value_or(3),
                                      .whitespace = whitespace_of(query)},
                                     gone);
  if (!patch) return json_error_response(404, "Diff not found");
  // It may be large.
  std::string text = R"({"patch":)";
  append_json_string(text, patch->text);
  if (patch->truncated) text += R"(,"truncated":true)";
  return json_text_response(std::move(text += '}'));
}
constexpr Field commit_diff_keys[] = {cwd, sha, path, old_path, context, whitespace};
constexpr GitRoute commit_diff_route{commit_diff_keys, of_commit, answer_commit_diff};

http::Response answer_repos(AppState& state, const GitQuery& query, const CancelToken& gone) {
  auto repositories = list_git_repositories(*query.root, query.depth.value_or(2), gone);
  std::erase_if(repositories, [&](const GitRepo& repository) {
    return !path_within_allowed_roots(state.workspace_roots, repository.path);
  });
  return json_response({{"root", *query.root}, {"repos", to_json(repositories)}});
}
constexpr Field repos_keys[] = {root, depth};
constexpr Needed below_root[] = {{&GitQuery::root, "root must be an absolute path"}};
constexpr GitRoute repos_route{repos_keys, below_root, answer_repos};

constexpr Route rows[] = {
    {"GET", "/api/git/status", serve<status_route>},
    {"GET", "/api/git/diff", serve<diff_route>},
    {"GET", "/api/git/untracked", serve<untracked_route>},
    {"GET", "/api/git/blob", serve<blob_route>},
    {"GET", "/api/git/commit-blob", serve<commit_blob_route>},
    {"GET", "/api/git/repos", serve<repos_route>},
    {"GET", "/api/git/history", serve<history_route>},
    {"GET", "/api/git/commit", serve<commit_route>},
    {"GET", "/api/git/commit-diff", serve<commit_diff_route>},
};

}  // namespace

const std::span<const Route> git_routes = rows;

}  // namespace corvid::server
