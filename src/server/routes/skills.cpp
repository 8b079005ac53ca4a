// Skills: those of a project, what they say, whether the model may choose them, and getting more.
#include "base/text.h"
#include "core/agent/live_sessions.h"
#include "core/resources/services.h"
#include "core/resources/skill_install.h"
#include "core/resources/skill_switch.h"
#include "core/resources/skill_updates.h"
#include "core/settings/json_file.h"
#include "core/settings/trust.h"
#include "http/body.h"
#include "http/query.h"
#include "os/file.h"
#include "os/path.h"
#include "os/remote_disks.h"
#include "server/routes/routes.h"

namespace corvid::server {
namespace {

bool may_use(const AppState& state, const std::string& folder) {
  return path_str_within_allowed_roots(state.workspace_roots, folder);
}

// The list.

http::Response get_skills(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<ProjectQuery>(request));
  if (!query.cwd) return json_error_response(400, "cwd required");
  if (!may_use(state, *query.cwd)) return access_denied();
  return json_response(list_skills(state.paths, *query.cwd, request.gone));
}

// What they say, and the switch.

constexpr size_t longest_document = 1 << 20;

bool is_markdown(const std::string& path) {
  const std::string name = to_lower_ascii(file_name(path));
  const size_t dot = name.rfind('.');
  return dot != std::string::npos && dot > 0 &&
         (name.substr(dot) == ".md" || name.substr(dot) == ".markdown");
}

/// Whether a file, without links on the way to it, lies in a workspace or with the user's skills.
bool is_near_skills(const AppState& state, const std::string& place,
                    const std::optional<std::string>& project) {
  if (place_within_allowed_roots(state.workspace_roots, place)) return true;
  std::vector<std::string> folders{state.paths.agent_dir,
                                   join_path(home_dir().value_or("/nowhere"), ".agents/skills")};
  // Links may lead to further ones.
  const std::string& searched = project ? *project : state.paths.agent_dir;
  for (const Resource& skill : find_resources(state.paths, searched, ResourceKind::skills).found)
    folders.push_back(parent_path(skill.file.place));
  const RemoteDisks disks;
  return std::ranges::any_of(folders, [&](const std::string& folder) {
    return disks.answer(folder) && path_is_within(place, absolute_normalized_path(folder));
  });
}

/// Where a path that somebody sent leads to; nothing for a relative one.
std::optional<std::string> place_of(const std::string& path) {
  if (!path.starts_with('/')) return std::nullopt;
  return absolute_normalized_path(path);
}

http::Response patch_skills(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<Json>(request));
  std::vector<std::string> paths =
      text_elements(find_member(body, "filePaths")).value_or(std::vector<std::string>());
  if (auto path = text_member(body, "filePath")) paths.insert(paths.begin(), *std::move(path));
  const bool only_by_user = flag_member(body, "disableModelInvocation").value_or(false);

  const auto change = [&](const std::string& path) -> Result<> {
    TRY(expect_disk_to_answer(path, request.gone));
    const auto place = place_of(path);
    if (!file_name(path).ends_with(".md") || (place && !is_markdown(*place))) return fail("Not a skill file");
    if (!place || !is_near_skills(state, *place, std::nullopt)) return fail("Access denied");
    return switch_skill(*place, only_by_user);
  };
  JsonArray results;
  for (const std::string& path : paths) {
    JsonObject result{{"filePath", path}};
    if (const auto changed = change(path); !changed) result["error"] = changed.error().message;
    results.push_back(std::move(result));
  }
  state.sessions->equipment_news().look();
  return json_response({{"results", std::move(results)}});
}

struct ContentQuery {
  std::optional<std::string> file_path;
  std::optional<std::string> cwd;
  std::optional<std::string> document;  // another one in the skill's folder
  static const FieldList fields;
};
constexpr Field content_query_fields[]{
    field<&ContentQuery::file_path>("filePath"),
    field<&ContentQuery::cwd>("cwd"),
    field<&ContentQuery::document>("document"),
};
constexpr FieldList ContentQuery::fields = content_query_fields;

http::Response refuse_other_kinds() {
  return json_error_response(415, "Only Markdown documents can be opened");
}

/// The place of a document that belongs to a skill, or what to answer.
Result<std::string, http::Response> find_document(const std::string& skill_file,
                                                  const std::string& document) {
  const auto refuse = [](int status, std::string_view message) {
    return std::unexpected(json_error_response(status, message));
  };
  if (document.starts_with('/') ||
      document.find_first_of(std::string_view(":\\\0", 3)) != std::string::npos ||
      std::ranges::count(split(document, '/'), "..") > 0)
    return refuse(400, "Document path must stay inside the skill folder");
  if (!is_markdown(document)) return std::unexpected(refuse_other_kinds());
  const std::string folder = parent_path(skill_file);
  const std::string path = join_path(folder, document);
  if (!is_file(path)) return refuse(404, "Skill document not found");
  std::string place = absolute_normalized_path(path);
  if (!path_is_within(place, folder) || !is_markdown(place))
    return refuse(403, "Document is outside the skill folder");
  return place;
}

http::Response get_skill_content(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<ContentQuery>(request));
  if (!query.file_path) return json_error_response(400, "filePath is required");
  if (query.cwd && !may_use(state, *query.cwd)) return access_denied();
  auto place = place_of(*query.file_path);
  if (!place || !is_near_skills(state, *place, query.cwd)) return access_denied();
  if (query.document)
    place = TRY_OR_ANSWER(find_document(*place, *query.document));
  else if (!is_markdown(*place))
    return refuse_other_kinds();
  const auto text = read_file(*place, longest_document);
  if (!text && text.error().kind == ErrorKind::too_large)
    return json_error_response(413, "Skill file is larger than 1 MiB");
  if (!text || !is_utf8(*text)) return json_error_response(404, "Skill file not found");
  return json_response({{"content", *text}});
}

// Getting more.

struct SearchBody {
  std::optional<std::string> query;
  std::optional<uint32_t> limit;
  static const FieldList fields;
};
constexpr Field search_body_fields[]{
    field<&SearchBody::query>("query"),
    field<&SearchBody::limit>("limit"),
};
constexpr FieldList SearchBody::fields = search_body_fields;

/// "1.2K installs"; empty for none.
std::string install_count_text(const Json& count) {
  const double number = count.is_int64() || count.is_uint64() ? count.to_number<double>() : 0;
  if (number >= 1e6) return fmt::format("{:.1f}M installs", number / 1e6);
  if (number >= 1e3) return fmt::format("{:.1f}K installs", number / 1e3);
  if (number >= 1) return fmt::format("{} install{}", number, number == 1 ? "" : "s");
  return "";
}

std::optional<JsonObject> search_result(const Json& skill) {
  const auto text = [&](std::string_view key) {
    return std::string(trim(string_member(skill, key).value_or("")));
  };
  const std::string name = text("name"), source = text("source"), id = text("id");
  if (name.empty() || (source.empty() && id.empty())) return std::nullopt;
  return JsonObject{{"package", fmt::format("{}@{}", source.empty() ? id : source, name)},
                    {"installs", install_count_text(member_or_null(skill, "installs"))},
                    {"url", id.empty() ? "" : skills_service_address() + '/' + id}};
}

http::Response search_skills(AppState&, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<SearchBody>(request));
  const std::string_view query = body.query ? trim(*body.query) : "";
  if (query.empty()) return json_error_response(400, "query required");
  const std::string url = fmt::format("{}/api/search?q={}&limit={}", skills_service_address(),
                                      percent_encode(query), std::clamp(body.limit.value_or(50), 1u, 50u));
  const auto answer = ask_service(url, {}, std::chrono::seconds(20), request.gone);
  if (!answer && answer.error().message.starts_with("HTTP "))
    return json_error_response(502, "Skills search failed: " + answer.error().message);
  if (!answer) return internal_error_response(answer.error());
  JsonArray results;
  for (const Json& skill : list_member(*answer, "skills"))
    if (auto result = search_result(skill)) results.push_back(*std::move(result));
  return json_response({{"results", std::move(results)}});
}

/// Another page may need it as well: an installation ends with the program, not with the page.
http::Response install(AppState& state, std::string_view package, const SkillPlace& place,
                       const std::optional<std::string>& output) {
  // A link in a cloned project may lead anywhere.
  if (place.in_project() && (!may_use(state, place.skills_folder()) || !may_use(state, place.lock_file())))
    return access_denied();
  if (place.in_project()) TRY_OR_ANSWER(expect_project(place.project));
  const auto skill = install_skill(package, place, state.lasting_changes.end);
  if (!skill) return internal_error_response(skill.error());
  state.sessions->equipment_news().look();
  JsonObject answer{{"success", true}, {"skill", to_json(*skill)}};
  if (output) answer["output"] = *output;
  if (skill->kept) answer["kept"] = to_utf8(*skill->kept);
  return json_response(answer);
}

struct InstallBody {
  std::optional<std::string> package;
  std::optional<std::string> scope;
  std::optional<std::string> cwd;
  static const FieldList fields;
};
constexpr Field install_body_fields[]{
    field<&InstallBody::package>("package"),
    field<&InstallBody::scope>("scope"),
    field<&InstallBody::cwd>("cwd"),
};
constexpr FieldList InstallBody::fields = install_body_fields;

http::Response install_new_skill(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<InstallBody>(request));
  if (trim(body.package.value_or("")).empty()) return json_error_response(400, "package required");
  const SkillPlace place{.scope = body.scope.value_or("global"), .project = body.cwd.value_or("")};
  if (place.in_project() && !body.cwd) return json_error_response(400, "cwd required for project install");
  if (body.cwd && !may_use(state, *body.cwd)) return access_denied();
  if (place.in_project() && !load_trust(state.paths, place.project).trusted)
    return json_error_response(403, "Project resources must be trusted before installing project skills");
  return install(state, *body.package, place, std::nullopt);
}

http::Response update_skill(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<Json>(request));
  const auto package = text_member(body, "package"), cwd = text_member(body, "cwd"),
             scope = text_member(body, "scope");
  if (!package || !cwd || !scope) return json_error_response(400, "cwd, package, and scope are required");
  if (!may_use(state, *cwd)) return access_denied();
  return install(state, *package, {.scope = *scope, .project = *cwd}, "Skill updated");
}

struct CheckBody {
  std::optional<std::string> cwd;
  std::optional<std::string> package;
  std::optional<std::string> scope;
  static const FieldList fields;
};
constexpr Field check_body_fields[]{
    field<&CheckBody::cwd>("cwd"),
    field<&CheckBody::package>("package"),
    field<&CheckBody::scope>("scope"),
};
constexpr FieldList CheckBody::fields = check_body_fields;

http::Response check_skills(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<CheckBody>(request));
  if (trim(body.cwd.value_or("")).empty()) return json_error_response(400, "cwd required");
  if (!may_use(state, *body.cwd)) return access_denied();
  const bool has_package = !trim(body.package.value_or("")).empty();
  const bool has_scope = body.scope == "project" || body.scope == "global";
  if (has_package != has_scope)
    return json_error_response(400, "package and scope must be provided together");

  std::vector<SkillOrigin> wanted;
  for (SkillRecord& skill : list_skills(state.paths, *body.cwd, request.gone).skills)
    if (skill.install &&
        (!has_package || (skill.install->package == body.package && skill.install->scope == body.scope)))
      wanted.push_back(*std::move(skill.install));
  if (has_package && wanted.empty()) return json_error_response(404, "Installed skill not found");
  return json_response({{"updates", to_json(check_skill_updates(wanted, request.gone))}});
}

constexpr Route rows[] = {
    {"GET", "/api/skills", get_skills},
    {"PATCH", "/api/skills", patch_skills},
    {"GET", "/api/skills/content", get_skill_content},
    {"POST", "/api/skills/check", check_skills},
    {"POST", "/api/skills/install", install_new_skill},
    {"POST", "/api/skills/search", search_skills},
    {"POST", "/api/skills/update", update_skill},
};

}  // namespace

const std::span<const Route> skills_routes = rows;

}  // namespace corvid::server
