// The user's MCP servers: listing, changing and testing them.
#include "base/text.h"
#include "core/agent/live_sessions.h"
#include "core/mcp/config.h"
#include "core/mcp/probe.h"
#include "core/mcp/tokens.h"
#include "core/settings/json_file.h"
#include "core/settings/project_file.h"
#include "core/settings/tools.h"
#include "core/settings/trust.h"
#include "http/body.h"
#include "http/query.h"
#include "os/file.h"
#include "server/routes/routes.h"

namespace corvid::server {
namespace {

// The list.

JsonArray member_names(const Json& entry, std::string_view key) {
  JsonArray names;
  const Json& members = member_or_null(entry, key);
  if (members.is_object())
    for (const auto& member : members.get_object()) names.emplace_back(member.key());
  return names;
}

// Values of variables and headers are secrets and stay out of it.
JsonObject server_record(const AgentPaths& paths, const std::string& name, const Json& entry,
                         std::string_view scope, const std::string& file) {
  const McpServerConfig server = parse_mcp_server_entry(entry);
  const std::string_view exposure = mcp_exposure(entry);
  JsonObject record{{"name", name},
                    {"scope", scope},
                    {"sourcePath", to_utf8(file)},
                    {"configKey", mcp_config_key(entry)},
                    {"enabled", server.enabled},
                    {"validated", true},
                    {"transport", server.url ? "http" : "stdio"},
                    {"exposure", exposure}};
  if (server.command) record["command"] = *server.command;
  record["args"] = to_json(server.args);
  record["envNames"] = member_names(entry, "env");
  record["headerNames"] = member_names(entry, "headers");
  if (server.url) record["url"] = *server.url;
  record["usesOAuth"] = sends_mcp_token(server) && has_mcp_login(paths, name, *server.url);
  record["commandFields"] = JsonArray();
  record["variableReferences"] = JsonArray();
  return record;
}

struct McpFile {
  JsonArray problems;
  JsonObject servers;
};

McpFile read_file_for_list(const std::string& path) {
  const auto problem = [](std::string_view reason, std::string_view error) {
    return McpFile{.problems = {{{"reason", reason}, {"error", error}}}};
  };
  auto text = read_project_file(path);
  if (text && !is_utf8(*text)) text = fail("stream did not contain valid UTF-8");
  if (!text) return problem("unreadable", text.error().message);
  auto document = parse_json_value_text(*text);
  if (!document) return problem("unparsable", "mcp.json is not valid JSON");
  const Json& servers = member_or_null(*document, "mcpServers");
  if (!servers.is_object()) return problem("invalid-shape", "mcpServers must be an object");
  return {.servers = servers.get_object()};
}

JsonObject codemode_json(const AgentPaths& paths) {
  const ToolSettings settings = load_tool_settings(paths);
  const std::string file = to_utf8(settings_json_path(paths));
  JsonObject budget{{"settingsPath", file}, {"default", 3000}, {"max", 1'000'000}};
  if (settings.codemode_inline_budget) budget["value"] = *settings.codemode_inline_budget;
  return {{"sandbox", {{"state", "not-checked"}}},
          {"builtinDisabled", false},
          {"preference", settings.codemode_always ? "always" : "automatic"},
          {"mode", {{"value", settings.codemode_only ? "only" : "on"}, {"settingsPath", file}}},
          {"inlineBudget", std::move(budget)}};
}

http::Response answer_list(const AppState& state, const std::optional<std::string>& project) {
  JsonArray files, servers;
  const auto add = [&](std::string_view scope, const std::string& path) {
    const bool exists = is_file(path);
    McpFile file = exists ? read_file_for_list(path) : McpFile();
    for (const auto& [name, entry] : file.servers)
      servers.push_back(server_record(state.paths, name, entry, scope, path));
    files.push_back({{"scope", scope},
                     {"path", to_utf8(path)},
                     {"exists", exists},
                     {"problems", std::move(file.problems)}});
  };
  add("global", mcp_json_path(state.paths));
  if (project) add("project", mcp_json_path(*project));
  return json_response(JsonObject{{"mcp", {{"available", true}}},
                                  {"codemode", codemode_json(state.paths)},
                                  {"files", std::move(files)},
                                  {"servers", std::move(servers)}});
}

http::Response get_mcp_config(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<ProjectQuery>(request));
  if (query.cwd && !path_str_within_allowed_roots(state.workspace_roots, *query.cwd)) return access_denied();
  return answer_list(state, query.cwd);
}

// Changes.

Result<std::string> required_name(const Json& request) {
  auto name = text_member(request, "name");
  if (!name) return fail("name is required");
  return *std::move(name);
}

Result<> add_server(JsonObject& servers, const Json& request) {
  const std::string name = TRY(required_name(request));
  const Json* entry = find_member(request, "server");
  if (!entry) entry = find_member(request, "config");
  servers[name] = entry ? *entry : JsonObject();
  return {};
}

Result<> remove_server(JsonObject& servers, const Json& request) {
  servers.erase(TRY(required_name(request)));
  return {};
}

Result<> switch_servers(JsonObject& servers, const Json& request, bool enabled) {
  std::vector<std::string> names;
  if (auto listed = text_elements(find_member(request, "servers")))
    names = *std::move(listed);
  else if (auto name = text_member(request, "name"))
    names = {*std::move(name)};
  for (const std::string& name : names)
    if (Json* entry = servers.if_contains(name); entry && entry->is_object())
      entry->get_object()["enabled"] = enabled;
  return {};
}

Result<> enable_servers(JsonObject& servers, const Json& request) {
  return switch_servers(servers, request, flag_member(request, "enabled").value_or(true));
}

Result<> disable_servers(JsonObject& servers, const Json& request) {
  return switch_servers(servers, request, /*enabled=*/false);
}

Result<> set_exposure(JsonObject& servers, const Json& request) {
  Json* entry = servers.if_contains(TRY(required_name(request)));
  const Json* exposure = find_member(request, "exposure");
  if (entry && entry->is_object() && exposure) entry->get_object()["exposure"] = *exposure;
  return {};
}

Result<> change_nothing(JsonObject& /*servers*/, const Json& /*request*/) {
  return {};
}

struct McpAction {
  std::string_view name;
  Result<> (*apply)(JsonObject& servers, const Json& request);
};
constexpr McpAction actions[] = {
    {"add", add_server},
    {"remove", remove_server},
    {"enable", enable_servers},
    {"set-enabled", enable_servers},
    {"disable", disable_servers},
    {"set-exposure", set_exposure},
    {"undo", change_nothing},
    {"sign-out", change_nothing},
    {"set-in-project", change_nothing},
};

http::Response post_mcp_config(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<Json>(request));
  const auto project = text_member(body, "cwd");
  const bool of_project = string_member(body, "scope") == "project";
  if (of_project && !project) return json_error_response(400, "A project server needs the project's cwd");
  const std::string path = of_project ? mcp_json_path(*project) : mcp_json_path(state.paths);
  // The file itself too: a link in a cloned project may lead anywhere.
  if (project && (!path_str_within_allowed_roots(state.workspace_roots, *project) ||
                  (of_project && !path_str_within_allowed_roots(state.workspace_roots, path))))
    return access_denied();
  if (of_project) TRY_OR_ANSWER(expect_project(*project));

  const std::string_view wanted = string_member(body, "action").value_or("");
  const std::string name = text_member(body, "name").value_or("");
  std::optional<std::string> signed_out;  // the server's address
  bool refused = false;                   // the request is to blame
  const auto changed = change_mcp_servers(path, [&](JsonObject& servers) -> Result<> {
    const auto action = std::ranges::find(actions, wanted, &McpAction::name);
    if (wanted == "sign-out") signed_out = text_member(member_or_null(servers, name), "url");
    auto applied = action == std::end(actions) ? fail("Invalid action") : action->apply(servers, body);
    refused = !applied;
    return applied;
  });
  if (!changed) return json_error_response(refused ? 400 : 500, changed.error().message);
  if (signed_out)
    if (const auto removed = forget_mcp_login(state.paths, name, *signed_out); !removed)
      return internal_error_response(removed.error());
  state.sessions->equipment_news().look();
  return answer_list(state, project);
}

// The connection test, and the login.

struct McpServerBody {
  std::optional<std::string> scope;
  std::optional<std::string> name;
  std::optional<std::string> cwd;
  static const FieldList fields;
};
constexpr Field mcp_server_body_fields[]{
    field<&McpServerBody::scope>("scope"),
    field<&McpServerBody::name>("name"),
    field<&McpServerBody::cwd>("cwd"),
};
constexpr FieldList McpServerBody::fields = mcp_server_body_fields;

/// The entry that a request means, or what to answer.
Result<Json, http::Response> find_entry(const AppState& state, const McpServerBody& body) {
  const auto refuse = [](int status, std::string_view message) {
    return std::unexpected(json_error_response(status, message));
  };
  if (body.name.value_or("").empty()) return refuse(400, "name is required");
  const bool of_project = body.scope == "project";
  if (of_project && !body.cwd) return refuse(400, "cwd is required for a project server");
  if (of_project && !path_str_within_allowed_roots(state.workspace_roots, *body.cwd))
    return refuse(403, "Access denied");
  if (of_project && !load_trust(state.paths, *body.cwd).trusted)
    return refuse(403, "The project is not trusted");
  const auto text = read_project_file(of_project ? mcp_json_path(*body.cwd) : mcp_json_path(state.paths));
  if (!text || !is_utf8(*text)) return refuse(404, "MCP server not found");
  const auto document = parse_json_value_text(*text);
  if (!document) return refuse(400, "mcp.json is not valid JSON");
  const Json* entry = find_member(member_or_null(*document, "mcpServers"), *body.name);
  if (!entry) return refuse(404, "MCP server not found");
  return *entry;
}

http::Response test_mcp_server(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<McpServerBody>(request));
  const auto entry = find_entry(state, body);
  if (!entry) return entry.error();
  JsonObject result = probe_mcp_server(state.paths, *body.name, *entry, body.cwd, request.gone);
  return json_response(JsonObject{{"name", *body.name},
                                  {"scope", body.scope.value_or("global")},
                                  {"configKey", mcp_config_key(*entry)},
                                  {"result", std::move(result)}});
}

http::Response start_sign_in(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<McpServerBody>(request));
  const auto entry = find_entry(state, body);
  if (!entry) return entry.error();
  const auto view = state.mcp_sign_ins.start(
      {.server = *body.name,
       .scope = body.scope.value_or("global"),
       .entry = *entry,
       .redirect_uri = fmt::format("http://127.0.0.1:{}/api/mcp/oauth/callback", state.port.load())},
      request.gone);
  if (view) return json_response(*view);
  return json_error_response(view.error().kind == ErrorKind::not_supported ? 409 : 502, view.error().message);
}

http::Response answer_sign_in(const std::optional<Json>& view) {
  return view ? json_response(*view) : json_error_response(404, "No sign-in has that id");
}

http::Response get_sign_in(AppState& state, http::Request& request) {
  return answer_sign_in(state.mcp_sign_ins.find(request.parameters[0]));
}

http::Response cancel_sign_in(AppState& state, http::Request& request) {
  return answer_sign_in(state.mcp_sign_ins.remove(request.parameters[0]));
}

struct PasteBody {
  std::optional<std::string> redirect_url;
  static const FieldList fields;
};
constexpr Field paste_body_fields[]{field<&PasteBody::redirect_url>("redirectUrl")};
constexpr FieldList PasteBody::fields = paste_body_fields;

http::Response paste_sign_in(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<PasteBody>(request));
  if (!body.redirect_url) return json_error_response(400, "redirectUrl is required");
  const auto view = state.mcp_sign_ins.complete(state.paths, request.parameters[0], *body.redirect_url,
                                                state.lasting_changes.end);
  if (!view)
    return json_error_response(view.error().kind == ErrorKind::not_found ? 404 : 500, view.error().message);
  state.sessions->equipment_news().look();
  return json_response(*view);
}

struct OAuthCallbackQuery {
  std::optional<std::string> code;
  std::optional<std::string> state;
  std::optional<std::string> error;
  static const FieldList fields;
};
constexpr Field oauth_callback_query_fields[]{
    field<&OAuthCallbackQuery::code>("code"),
    field<&OAuthCallbackQuery::state>("state"),
    field<&OAuthCallbackQuery::error>("error"),
};
constexpr FieldList OAuthCallbackQuery::fields = oauth_callback_query_fields;

http::Response page(std::string_view heading, std::string_view text) {
  return {.headers = {{"Content-Type", "text/html; charset=utf-8"}},
          .body = fmt::format("<h1>{}</h1><p>{}</p>", heading, xml_escape(text))};
}

// The browser comes back here, without the console's login.
http::Response finish_sign_in(AppState& state, http::Request& request) {
  constexpr std::string_view failed = "Sign-in failed";
  constexpr size_t longest_reason = 1000;  // anybody may send one
  const auto query = TRY_OR_ANSWER(http::read_query<OAuthCallbackQuery>(request));
  if (query.error) return page(failed, first_bytes(*query.error, longest_reason));
  if (!query.code || !query.state) return page(failed, "Missing code or state.");
  const auto id = state.mcp_sign_ins.id_of_state(*query.state);
  if (!id) return page(failed, "This sign-in expired.");
  const auto view =
      state.mcp_sign_ins.complete(state.paths, *id, "?" + request.query, state.lasting_changes.end);
  if (!view) return page(failed, view.error().message);
  state.sessions->equipment_news().look();
  return page("Signed in", "You can close this window and return to corvid.");
}

constexpr Route rows[] = {
    {"GET", "/api/mcp", get_mcp_config},
    {"POST", "/api/mcp", post_mcp_config},
    {"POST", "/api/mcp/test", test_mcp_server},
    {"POST", "/api/mcp/sign-in", start_sign_in},
    {"GET", "/api/mcp/sign-in/{flow_id}", get_sign_in},
    {"POST", "/api/mcp/sign-in/{flow_id}", paste_sign_in},
    {"DELETE", "/api/mcp/sign-in/{flow_id}", cancel_sign_in},
    {"GET", "/api/mcp/oauth/callback", finish_sign_in},
};

}  // namespace

const std::span<const Route> mcp_routes = rows;

}  // namespace corvid::server
