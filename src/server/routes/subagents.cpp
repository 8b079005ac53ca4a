// What people decide about sub-agents: whether there are any, how many at once, and of which kinds.
#include "core/agent/live_sessions.h"
#include "core/settings/settings.h"
#include "core/subagents/profiles.h"
#include "core/subagents/runtime.h"
#include "http/body.h"
#include "http/query.h"
#include "os/file.h"
#include "server/routes/routes.h"
#include "server/session_list.h"

namespace corvid::server {
namespace {

http::Response answer_settings(const AppState& state) {
  const AgentsSettings settings = load_agents_settings(state.paths);
  return json_response(
      JsonObject{{"enabled", settings.built_in_enabled}, {"maxConcurrent", settings.max_concurrent}});
}

http::Response get_subagent_settings(AppState& state, http::Request&) {
  return answer_settings(state);
}

http::Response put_subagent_settings(AppState& state, http::Request& request) {
  const Json body = TRY_OR_ANSWER(http::read_body<Json>(request));
  const auto enabled = flag_member(body, find_member(body, "enabled") ? "enabled" : "builtInEnabled");
  const auto most = whole_number(member_or_null(body, "maxConcurrent"));
  if (!enabled && !most) return json_error_response(400, "enabled or maxConcurrent is required");
  if (enabled)
    if (const auto saved = set_subagents_enabled(state.paths, *enabled); !saved)
      return internal_error_response(saved.error());
  if (most) {
    if (const auto saved = set_subagent_max_concurrent(state.paths, *most); !saved)
      return saved.error().kind == ErrorKind::invalid ? json_error_response(400, saved.error().message)
                                                      : internal_error_response(saved.error());
    if (state.subagents) state.subagents->set_max_concurrent(*most);
  }
  state.sessions->equipment_news().look();
  return answer_settings(state);
}

/// The project whose kinds are asked about.
Result<ProfilePlaces, http::Response> places_of(const AppState& state, const Json& cwd) {
  if (!cwd.is_string() || !is_folder(std::string(cwd.get_string())))
    return std::unexpected(json_error_response(400, "Valid cwd required"));
  std::string project(cwd.get_string());
  if (!path_str_within_allowed_roots(state.workspace_roots, project)) return std::unexpected(access_denied());
  return ProfilePlaces{.paths = state.paths, .project = std::move(project)};
}

http::Response get_subagent_profiles(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<ProjectQuery>(request));
  const auto places = TRY_OR_ANSWER(places_of(state, query.cwd ? Json(*query.cwd) : Json()));
  return json_response(
      JsonObject{{"profiles", to_json(list_agent_profiles(places, ProjectProfiles::included))}});
}

http::Response answer_profile(AppState& state, const Result<SubagentProfile>& profile) {
  if (!profile)
    return json_error_response(profile.error().kind == ErrorKind::not_found ? 404 : 400,
                               profile.error().message);
  state.sessions->equipment_news().look();
  return json_response(JsonObject{{"profile", to_json(*profile)}});
}

http::Response create_subagent_profile(AppState& state, http::Request& request) {
  const Json body = TRY_OR_ANSWER(http::read_body<Json>(request));
  const auto places = TRY_OR_ANSWER(places_of(state, member_or_null(body, "cwd")));
  const auto scope = string_member(body, "scope");
  if (scope != "global" && scope != "project")
    return json_error_response(400, "scope must be global or project");
  const Json* profile = find_member(body, "profile");
  if (!profile) return json_error_response(400, "profile required");
  return answer_profile(state, save_agent_profile(places, *scope, *profile));
}

http::Response set_subagent_profile_enabled(AppState& state, http::Request& request) {
  const Json body = TRY_OR_ANSWER(http::read_body<Json>(request));
  const auto places = TRY_OR_ANSWER(places_of(state, member_or_null(body, "cwd")));
  const auto name = string_member(body, "name"), scope = string_member(body, "scope");
  const auto enabled = flag_member(body, "enabled");
  if (!name) return json_error_response(400, "name required");
  if (!enabled) return json_error_response(400, "enabled required");
  if (scope != "global" && scope != "project" && scope != "builtin")
    return json_error_response(400, "scope must be global, project, or builtin");
  return answer_profile(state, set_agent_profile_enabled(places, *scope, *name, *enabled));
}

http::Response delete_subagent_profile(AppState& state, http::Request& request) {
  const Json body = TRY_OR_ANSWER(http::read_body<Json>(request));
  const auto places = TRY_OR_ANSWER(places_of(state, member_or_null(body, "cwd")));
  const auto name = string_member(body, "name"), scope = string_member(body, "scope");
  if (!name) return json_error_response(400, "name required");
  if (scope != "global" && scope != "project")
    return json_error_response(400, "scope must be global or project");
  const auto deleted = delete_agent_profile(places, *scope, *name);
  if (!deleted) return internal_error_response(deleted.error());
  state.sessions->equipment_news().look();
  return json_response(JsonObject{{"ok", true}});
}

http::Response get_subagent(AppState& state, http::Request& request) {
  const std::string& id = request.parameters[0];
  std::vector<SessionInfo> sessions;
  if (const auto file = find_session_path(state.paths.sessions_dir, id))
    if (auto info = read_session_info(*file, request.gone)) sessions.push_back(*std::move(info));
  finish_sessions(state, sessions, request.gone);
  const SubagentRelation* subagent = nullptr;
  if (!sessions.empty() && sessions[0].relation)
    subagent = std::get_if<SubagentRelation>(&*sessions[0].relation);
  if (!subagent) return json_error_response(404, "Subagent not found");
  return json_response(JsonObject{{"run",
                                   {{"sessionId", id},
                                    {"parentSessionId", subagent->parent_session_id},
                                    {"profile", subagent->profile},
                                    {"description", subagent->description},
                                    {"status", subagent->status}}}});
}

http::Response control_subagent(AppState& state, http::Request& request) {
  const Json body = TRY_OR_ANSWER(http::read_body<Json>(request));
  const auto worker = state.sessions->use(request.parameters[0]);
  if (!worker) return json_error_response(409, "Subagent is not running");
  const auto action = string_member(body, "action"), message = string_member(body, "message");
  if (action != "abort" && action != "steer")
    return json_error_response(400, "action must be steer or abort");
  if (action == "steer" && !message) return json_error_response(400, "message required");
  const Json command = action == "abort"
                           ? Json{{"type", "abort"}}
                           : Json{{"type", "prompt"}, {"message", *message}, {"streamingBehavior", "steer"}};
  const auto done = worker->run_command(command);
  // Our own agent may have come to its end by itself.
  if (!done && (action == "steer" || worker->kind() == AgentBackendKind::rpc))
    return internal_error_response(done.error());
  return json_response(JsonObject{{"ok", true}});
}

constexpr Route rows[] = {
    {"GET", "/api/subagents/settings", get_subagent_settings},
    {"PUT", "/api/subagents/settings", put_subagent_settings},
    {"GET", "/api/subagents/profiles", get_subagent_profiles},
    {"POST", "/api/subagents/profiles", create_subagent_profile},
    {"PATCH", "/api/subagents/profiles", set_subagent_profile_enabled},
    {"DELETE", "/api/subagents/profiles", delete_subagent_profile},
    {"GET", "/api/subagents/{id}", get_subagent},
    {"POST", "/api/subagents/{id}", control_subagent},
};

}  // namespace

const std::span<const Route> subagents_routes = rows;

}  // namespace corvid::server
