// Finding the folder to work in, and showing what is there on the desktop.
#include <cstdlib>

#include "base/text.h"
#include "core/git/repository.h"
#include "http/body.h"
#include "http/query.h"
#include "os/file.h"
#include "os/path.h"
#include "os/process.h"
#include "os/remote_disks.h"
#include "server/routes/routes.h"

namespace corvid::server {
namespace {

/// A folder as a person types it, made absolute: "~/src", "src". What it names need not exist.
std::string normalize_request_path(const std::string& path) {
  const std::string folder = join_path(absolute_path("."), expand_tilde(path));
  // Sessions are kept by their folder's name: "/a/b/" is "/a/b". What ".." means, only the disk knows.
  return std::ranges::count(split(folder, '/'), "..") > 0 ? folder : normalize_path_lexically(folder);
}

http::Response get_home(AppState&, http::Request&) {
  return json_response({{"home", to_utf8(home_dir().value_or(""))}});
}

struct BrowseQuery {
  std::optional<std::string> path;
  std::optional<std::string> show_hidden;
  static const FieldList fields;
};
constexpr Field browse_query_fields[]{
    field<&BrowseQuery::path>("path"),
    field<&BrowseQuery::show_hidden>("showHidden"),
};
constexpr FieldList BrowseQuery::fields = browse_query_fields;

/// Those inside a folder, links to folders too, by name.
JsonArray list_subfolders(const std::string& folder, bool with_hidden) {
  auto entries = list_folder(folder).value_or(std::vector<FolderEntry>());
  std::ranges::sort(entries, {}, &FolderEntry::name);
  JsonArray folders;
  const RemoteDisks disks;
  for (const FolderEntry& entry : entries) {
    if (entry.kind != FileKind::folder && entry.kind != FileKind::link) continue;
    if (!with_hidden && entry.name.starts_with('.')) continue;
    const std::string path = join_path(folder, entry.name);
    const auto info = disks.answer(folder, entry) ? file_info(path) : fail(ErrorKind::timed_out, "silent");
    if (entry.kind == FileKind::link && (!info || info->kind != FileKind::folder)) continue;
    folders.push_back({{"name", to_utf8(entry.name)},
                       {"path", to_utf8(path)},
                       {"modifiedMs", info && info->modified_ms >= 0 ? Json(info->modified_ms) : Json()}});
  }
  return folders;
}

http::Response browse_folder(AppState&, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<BrowseQuery>(request));
  const bool with_hidden = !query.show_hidden || *query.show_hidden == "true" || *query.show_hidden == "1";
  const auto home = home_dir();
  const bool chosen = query.path && !trim(*query.path).empty();
  const std::string wanted = chosen ? normalize_request_path(*query.path) : home.value_or("");
  const auto folder = canonical_path(wanted);
  if (!folder || !is_folder(*folder)) return json_error_response(404, "Directory does not exist");
  return json_response({
      {"path", to_utf8(*folder)},
      {"homePath", home ? Json(to_utf8(*home)) : Json()},
      {"parentPath", *folder == "/" ? Json() : Json(to_utf8(parent_path(*folder)))},
      {"directories", list_subfolders(*folder, with_hidden)},
  });
}

struct CreateDirBody {
  std::string path;
  std::string name;
  static const FieldList fields;
};
constexpr Field create_dir_body_fields[]{
    field<&CreateDirBody::path>("path"),
    field<&CreateDirBody::name>("name"),
};
constexpr FieldList CreateDirBody::fields = create_dir_body_fields;

http::Response make_folder(AppState&, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<CreateDirBody>(request));
  const std::string name(trim(body.name));
  if (name.empty() || name == "." || name == ".." || name.find_first_of("/\\") != name.npos)
    return json_error_response(400, "Directory name must be a single folder name");
  const std::string parent = normalize_request_path(body.path);
  if (!is_folder(parent)) return json_error_response(400, "Parent path is not a directory");
  const std::string path = join_path(parent, name);
  const auto created = create_folder(path);
  if (created) return json_response({{"success", true}, {"path", to_utf8(path)}});
  if (created.error().kind == ErrorKind::exists)
    return json_error_response(409, "A file or directory with this name already exists");
  return internal_error_response(created.error());
}

struct CwdBody {
  std::optional<std::string> cwd;
  static const FieldList fields;
};
constexpr Field cwd_body_fields[]{field<&CwdBody::cwd>("cwd")};
constexpr FieldList CwdBody::fields = cwd_body_fields;

http::Response validate_cwd(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<CwdBody>(request));
  if (!body.cwd || trim(*body.cwd).empty()) return json_error_response(400, "Path is required");
  const std::string folder = normalize_request_path(*body.cwd);
  if (!is_folder(folder)) return json_error_response(400, "Directory does not exist: " + to_utf8(folder));
  const RepositoryLocation project = cached_repository_location(folder, request.gone);
  add_allowed_root(state.workspace_roots, folder);
  JsonObject answer{{"success", true},
                    {"cwd", to_utf8(folder)},
                    {"projectRoot", project.root},
                    {"projectKey", project_key_for_root(project.root)}};
  if (project.root_is_git_folder) answer["rootIsGitFolder"] = true;
  return json_response(std::move(answer));
}

/// Whether whoever asks sits at this machine, as far as the address tells that they use.
bool is_local_client(const http::Request& request) {
  const auto host = request.headers.find_text("Host");
  if (!host) return true;
  return host->starts_with("127.0.0.1") || host->starts_with("localhost") || host->starts_with("[::1]");
}

http::Response get_explorer_support(AppState&, http::Request& request) {
  const bool local = is_local_client(request);
  return json_response(
      {{"supported", local}, {"reason", local ? Json() : Json("remote")}, {"platform", "windows"}});
}

struct OpenBody {
  std::optional<std::string> cwd;
  std::optional<std::string> path;
  static const FieldList fields;
};
constexpr Field open_body_fields[]{field<&OpenBody::cwd>("cwd", Presence::defaulted),
                                   field<&OpenBody::path>("path", Presence::defaulted)};
constexpr FieldList OpenBody::fields = open_body_fields;

http::Response show_in_explorer(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<OpenBody>(request));
  if (!is_local_client(request)) return json_error_response(403, "remote");
  const bool has_path = body.path && !trim(*body.path).empty();
  const std::string target = has_path ? *body.path : body.cwd.value_or("");
  if (trim(target).empty()) return json_error_response(400, "cwd or path is required");
  if (!path_str_within_allowed_roots(state.workspace_roots, target))
    return json_error_response(403, "access-denied");
  if (has_path && !exists(target)) return json_error_response(404, "not-found");
  if (!has_path && !is_folder(target)) return json_error_response(400, "not-a-directory");

  const auto refuse = [](std::string_view reason) {
    return json_error_response(500, fmt::format("could not start explorer: {}", reason));
  };
  if (!std::getenv("DISPLAY") && !std::getenv("WAYLAND_DISPLAY")) return refuse("no desktop");
  // Never the entry itself, which could be a program.
  const auto opened = open_on_desktop(parent_path(absolute_normalized_path(target)));
  return opened ? json_response({{"opened", true}}) : refuse(opened.error().message);
}

constexpr Route rows[] = {
    {"GET", "/api/home", get_home},
    {"POST", "/api/cwd/validate", validate_cwd},
    {"GET", "/api/cwd/browse", browse_folder},
    {"POST", "/api/cwd/browse", make_folder},
    {"GET", "/api/open-in-explorer", get_explorer_support},
    {"POST", "/api/open-in-explorer", show_in_explorer},
};

}  // namespace

const std::span<const Route> folders_routes = rows;

}  // namespace corvid::server
