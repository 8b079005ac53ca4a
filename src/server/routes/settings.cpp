// What the user sets in the console: tools, proxy, notices, queue modes, and which projects to trust.
#include "core/settings/settings.h"
#include "base/text.h"
#include "core/agent/live_sessions.h"
#include "core/mcp/config.h"
#include "core/settings/proxy.h"
#include "core/settings/tools.h"
#include "core/settings/trust.h"
#include "http/body.h"
#include "http/query.h"
#include "os/file.h"
#include "server/routes/routes.h"

namespace corvid::server {
namespace {

Json tool_settings_json(const ToolSettings& settings) {
  JsonObject budget;
  if (settings.codemode_inline_budget) budget["value"] = *settings.codemode_inline_budget;
  return {
      {"isWindows", false},
      {"powerShellEnabled", settings.powershell_enabled},
      {"builtinTools", JsonArray(settings.builtin_tools.begin(), settings.builtin_tools.end())},
      {"codemode", settings.codemode_always ? "always" : "automatic"},
      {"codemodeMode", {{"value", settings.codemode_only ? "only" : "on"}}},
      {"codemodeInlineBudget", std::move(budget)},
  };
}

http::Response get_tool_settings(AppState& state, http::Request&) {
  return json_response(tool_settings_json(load_tool_settings(state.paths)));
}

bool lists_builtin_tools(const Json& value) {
  return value.is_array() && std::ranges::all_of(value.get_array(), [](const Json& name) {
           return name.is_string() &&
                  std::ranges::count(settable_tools(), std::string_view(name.get_string())) > 0;
         });
}

http::Response put_tool_settings(AppState& state, http::Request& request) {
  const Json body = TRY_OR_ANSWER(http::read_body<JsonObject>(request));
  if (const Json* tools = find_member(body, "builtinTools"); tools && !lists_builtin_tools(*tools))
    return json_error_response(400, "builtinTools must list built-in tool names");
  const auto settings = set_tool_settings(state.paths, body);
  if (!settings) return internal_error_response(settings.error());
  state.sessions->equipment_news().look();
  return json_response(tool_settings_json(*settings));
}

http::Response get_http_proxy(AppState& state, http::Request&) {
  return json_response(proxy_status(state.paths));
}

http::Response refuse_proxy(std::string_view reason, std::string_view message) {
  return detailed_error_response(400, {{"reason", reason}, {"error", message}});
}

http::Response put_http_proxy(AppState& state, http::Request& request) {
  const Json body = TRY_OR_ANSWER(http::read_body<Json>(request));
  const Json* enabled = find_member(body, "enabled");
  if (!enabled || !enabled->is_bool()) return json_error_response(400, "enabled must be a boolean");

  std::optional<std::string> proxy;
  if (enabled->get_bool()) {
    proxy = string_member(body, "httpProxy").value_or("");
    if (trim(*proxy).empty()) return refuse_proxy("proxy-required", "A proxy URL is required");
  }
  const auto status = set_http_proxy(state.paths, proxy);
  if (status) return json_response(*status);
  if (status.error().message == "Invalid proxy URL")
    return refuse_proxy("invalid-proxy", status.error().message);
  return internal_error_response(status.error());
}

http::Response get_notices(AppState& state, http::Request&) {
  return json_response(load_settings(state.paths).notices);
}

http::Response put_notices(AppState& state, http::Request& request) {
  const Json body = TRY_OR_ANSWER(http::read_body<JsonObject>(request));
  const auto notices = set_notices(state.paths, body);
  return notices ? json_response(*notices) : json_error_response(400, notices.error().message);
}

http::Response get_queue_modes(AppState& state, http::Request&) {
  return json_response(load_settings(state.paths).queue_modes);
}

http::Response put_queue_modes(AppState& state, http::Request& request) {
  const Json body = TRY_OR_ANSWER(http::read_body<Json>(request));
  const auto modes = set_queue_modes(state.paths, body);
  return modes ? json_response(*modes) : json_error_response(400, modes.error().message);
}

JsonObject trust_json(const Trust& trust) {
  return {
      {"requiresTrust", trust.has_resources}, {"trusted", trust.trusted},
      {"decision", to_json(trust.decided)},   {"decisionPath", to_json(trust.decided_for)},
      {"inherited", trust.inherited},
  };
}

http::Response get_project_trust(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<ProjectQuery>(request));
  if (!query.cwd) return json_error_response(400, "cwd is required");
  if (!path_str_within_allowed_roots(state.workspace_roots, *query.cwd)) return access_denied();
  if (!is_folder(*query.cwd)) return json_error_response(404, "Directory not found");
  JsonObject answer = trust_json(load_trust(state.paths, *query.cwd));
  answer["decisionError"] = nullptr;
  answer["mcpServers"] = project_mcp_servers(*query.cwd);
  return json_response(answer);
}

http::Response set_project_trust(AppState& state, http::Request& request) {
  const Json body = TRY_OR_ANSWER(http::read_body<Json>(request));
  const auto cwd = string_member(body, "cwd");
  if (!cwd) return json_error_response(400, "cwd is required");
  const std::string project(*cwd);
  if (!path_str_within_allowed_roots(state.workspace_roots, project)) return access_denied();
  const Json* trusted = find_member(body, "trusted");
  const auto trust = set_trust(state.paths, project, !trusted || !trusted->is_bool() || trusted->get_bool());
  if (!trust) return internal_error_response(trust.error());
  state.sessions->equipment_news().look();
  JsonObject answer = trust_json(*trust);
  answer["mcpServers"] = project_mcp_servers(project);
  return json_response(answer);
}

constexpr Route rows[] = {
    {"GET", "/api/tools/settings", get_tool_settings},
    {"PUT", "/api/tools/settings", put_tool_settings},
    {"GET", "/api/http-proxy", get_http_proxy},
    {"PUT", "/api/http-proxy", put_http_proxy},
    {"GET", "/api/notices", get_notices},
    {"PUT", "/api/notices", put_notices},
    {"GET", "/api/queue-modes", get_queue_modes},
    {"PUT", "/api/queue-modes", put_queue_modes},
    {"GET", "/api/project-trust", get_project_trust},
    {"POST", "/api/project-trust", set_project_trust},
};

}  // namespace

const std::span<const Route> settings_routes = rows;

}  // namespace corvid::server
