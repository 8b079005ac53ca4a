// Agent sessions: starting them, giving them commands, and looking at them.
#include "server/routes/agent.h"
#include "core/agent/commands.h"
#include "core/agent/registry.h"
#include "core/agent/state.h"
#include "harness/session_file.h"
#include "http/body.h"
#include "http/query.h"
#include "os/file.h"
#include "server/agent_commands.h"

namespace corvid::server {
namespace {

struct NewSessionBody {
  std::optional<std::string> cwd;
  std::optional<std::string> type;
  std::optional<Json> message;
  std::optional<Json> images;
  std::optional<std::string> provider;
  std::optional<std::string> model_id;
  std::optional<std::string> thinking_level;
  std::optional<std::vector<std::string>> tool_names;
  std::optional<std::string> backend;
  JsonObject rest;  // goes on to the first prompt
  static const std::array<Field, 10> fields;
};
constexpr std::array<Field, 10> NewSessionBody::fields{
    field<&NewSessionBody::cwd>("cwd"),
    field<&NewSessionBody::type>("type"),
    field<&NewSessionBody::message>("message"),
    field<&NewSessionBody::images>("images"),
    field<&NewSessionBody::provider>("provider"),
    field<&NewSessionBody::model_id>("modelId"),
    field<&NewSessionBody::thinking_level>("thinkingLevel"),
    field<&NewSessionBody::tool_names>("toolNames"),
    field<&NewSessionBody::backend>("backend"),
    rest_field<&NewSessionBody::rest>(),
};

Result<AgentSessionRegistry::Session> create_session(AppState& state, const std::string& cwd) {
  add_allowed_root(state.workspace_roots, cwd);
  const std::string file = TRY(create_session_file(state.paths.sessions_dir, {.cwd = cwd}));
  TRY(record_session_backend(file, AgentBackendKind::quick));
  return state.agents->open(TRY(read_session_header(file)).id);
}

// What was chosen comes before the prompt: nobody wants their question answered by another model.
std::vector<JsonObject> first_commands(const NewSessionBody& body) {
  std::vector<JsonObject> commands;
  if (body.provider && body.model_id)
    commands.push_back({{"type", "set_model"}, {"provider", *body.provider}, {"modelId", *body.model_id}});
  if (body.thinking_level)
    commands.push_back({{"type", "set_thinking_level"}, {"level", *body.thinking_level}});
  if (body.tool_names)
    commands.push_back(
        {{"type", "set_tools"}, {"toolNames", JsonArray(body.tool_names->begin(), body.tool_names->end())}});
  return commands;
}

JsonObject first_prompt(const NewSessionBody& body) {
  JsonObject prompt{{"type", "prompt"}};
  if (body.message) prompt["message"] = *body.message;
  if (body.images) prompt["images"] = *body.images;
  for (const auto& [key, value] : body.rest) prompt.insert_or_assign(key, value);
  return prompt;
}

Result<Json> start_session(AppState& state, const NewSessionBody& body) {
  const auto session = TRY(create_session(state, *body.cwd));
  for (const JsonObject& command : first_commands(body)) TRY(run_agent_command(*session, command));
  Json data = nullptr;
  if (body.type != "ensure_session") data = TRY(run_agent_command(*session, first_prompt(body)));
  const Json now = agent_state_json(*session, SystemPrompt::left_out);
  return JsonObject{{"success", true},
                    {"sessionId", session->place().id},
                    {"backend", enum_text(AgentBackendKind::quick)},
                    {"data", std::move(data)},
                    {"model", now.at("model")},
                    {"thinkingLevel", now.at("thinkingLevel")}};
}

http::Response new_session(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<NewSessionBody>(request));
  if (!body.cwd) return json_error_response(400, "cwd is required");
  if (!is_folder(*body.cwd)) {
    http::Response response = json_response(JsonObject{{"error", "Directory not found: " + *body.cwd},
                                                       {"reason", "cwd-missing"},
                                                       {"missingCwd", *body.cwd}});
    response.status = 400;
    response.headers.remove("Cache-Control");
    return response;
  }
  const bool says_backend = body.backend && !body.backend->empty();
  const auto kind = says_backend ? enum_value<AgentBackendKind>(*body.backend) : AgentBackendKind::rpc;
  if (!kind) return json_error_response(400, "backend must be rpc or quick");
  if (*kind == AgentBackendKind::rpc) return json_error_response(500, engine_missing);
  const auto answer = start_session(state, body);
  return answer ? json_response(*answer) : internal_error_response(answer.error());
}

http::Response post_command(AppState& state, http::Request& request) {
  const auto command = TRY_OR_ANSWER(http::read_body<Json>(request));
  const AgentAnswer answer = handle_agent_command(state, request.parameters[0], command);
  http::Response response = json_response(answer.body);
  response.status = answer.status;
  if (answer.status != 200) response.headers.remove("Cache-Control");
  return response;
}

struct StateQuery {
  std::optional<std::string> system_prompt;  // "0" leaves it out
  static const std::array<Field, 1> fields;
};
constexpr std::array<Field, 1> StateQuery::fields{field<&StateQuery::system_prompt>("systemPrompt")};

http::Response get_session_state(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<StateQuery>(request));
  const std::string& id = request.parameters[0];
  const AgentBackendKind kind = session_backend_kind(state, id);
  const auto session = state.agents->find(id);
  JsonObject answer{{"running", session != nullptr}, {"backend", enum_text(kind)}};
  const auto system_prompt = query.system_prompt == "0" ? SystemPrompt::left_out : SystemPrompt::shown;
  if (session) answer["state"] = add_backend(agent_state_json(*session, system_prompt), kind);
  return json_response(answer);
}

// A page that shows the session keeps its agent from going to sleep.
http::Response extend_lease(AppState& state, http::Request& request) {
  const std::string& id = request.parameters[0];
  const AgentBackendKind kind = session_backend_kind(state, id);
  const auto session = state.agents->find(id);
  if (session) session->touch();
  JsonObject answer{{"running", session && session->running()},
                    {"awaitingInput", false},
                    {"subagentsActive", false},
                    {"backend", enum_text(kind)}};
  if (session) answer["state"] = add_backend(agent_state_json(*session, SystemPrompt::left_out), kind);
  return json_response(answer);
}

http::Response list_running(AppState& state, http::Request&) {
  const std::vector<std::string> running = state.agents->running_ids();
  return json_response(JsonObject{{"sessionListVersion", state.session_index.version()},
                                  {"runningSessionIds", JsonArray(running.begin(), running.end())},
                                  {"awaitingInputSessionIds", JsonArray()},
                                  {"completionNotificationSuppressedSessionIds", JsonArray()},
                                  {"subagentsActiveSessionIds", JsonArray()},
                                  {"sessionUiStateRevision", state.session_ui.load().revision}});
}

http::Response list_backends(AppState&, http::Request&) {
  JsonArray list;
  for (const auto kind : {AgentBackendKind::rpc, AgentBackendKind::quick})
    list.push_back({{"id", enum_text(kind)}, {"name", backend_display_name(kind)}});
  http::Response response = json_response(list);
  response.headers.remove("Cache-Control");
  return response;
}

constexpr Route rows[] = {
    {"POST", "/api/agent/new", new_session},
    {"GET", "/api/agent/backends", list_backends, Waits::never},
    {"GET", "/api/agent/running", list_running},
    {"GET", "/api/agent/debug", get_agent_debug},
    {"GET", "/api/agent/{id}", get_session_state},
    {"POST", "/api/agent/{id}", post_command},
    {"GET", "/api/agent/{id}/events", open_agent_events},
    {"POST", "/api/agent/{id}/lease", extend_lease},
    {"GET", "/api/agent/{id}/bash-output", get_bash_output},
};

}  // namespace

const std::span<const Route> agent_routes = rows;

}  // namespace corvid::server
