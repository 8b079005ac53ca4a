// Agent sessions: starting them, giving them commands, and looking at them.
#include "server/routes/agent.h"
#include "core/agent/commands.h"
#include "core/agent/registry.h"
#include "core/agent/state.h"
#include "harness/session/file.h"
#include "http/body.h"
#include "http/query.h"
#include "os/file.h"
#include "server/agent_commands.h"
#include "server/engine/commands.h"
#include "server/engine/pool.h"
#include "server/live_sessions.h"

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
  static const FieldList fields;
};
constexpr Field new_session_body_fields[]{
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
constexpr FieldList NewSessionBody::fields = new_session_body_fields;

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

struct Started {
  std::string id;
  Json data = nullptr;  // what the first prompt answered
};

Result<Started> start_here(AppState& state, const std::string& file, const NewSessionBody& body) {
  const auto session = TRY(state.agents->open(file));
  Started started{.id = session->place().id};
  for (const JsonObject& command : first_commands(body)) TRY(run_agent_command(*session, command));
  if (body.type != "ensure_session") started.data = TRY(run_agent_command(*session, first_prompt(body)));
  return started;
}

Result<Started> start_in_engine(AppState& state, const std::string& file, const NewSessionBody& body) {
  const auto session = TRY(state.engines->open(file, {.provider = body.provider,
                                                      .model_id = body.model_id,
                                                      .thinking_level = body.thinking_level,
                                                      .tool_names = body.tool_names}));
  Started started;
  if (body.type != "ensure_session") started.data = TRY(run_engine_command(*session, first_prompt(body)));
  started.id = session->place().id;
  return started;
}

Result<Json> start_session(AppState& state, AgentBackendKind kind, const NewSessionBody& body) {
  add_allowed_root(state.workspace_roots, *body.cwd);
  const std::string file = TRY(create_session_file(state.paths.sessions_dir, {.cwd = *body.cwd}));
  TRY(record_session_backend(file, kind));
  Started started = TRY((kind == AgentBackendKind::rpc ? start_in_engine : start_here)(state, file, body));
  const auto now = live_session_state(state, started.id, SystemPrompt::left_out);
  const auto member = [&](std::string_view key) {
    const Json* value = now ? find_member(*now, key) : nullptr;
    return value ? *value : Json(nullptr);
  };
  return JsonObject{{"success", true},
                    {"sessionId", started.id},
                    {"backend", enum_text(kind)},
                    {"data", std::move(started.data)},
                    {"model", member("model")},
                    {"thinkingLevel", member("thinkingLevel")}};
}

http::Response new_session(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<NewSessionBody>(request));
  if (!body.cwd) return json_error_response(400, "cwd is required");
  if (!is_folder(*body.cwd))
    return detailed_error_response(400, {{"error", "Directory not found: " + *body.cwd},
                                         {"reason", "cwd-missing"},
                                         {"missingCwd", *body.cwd}});
  const bool says_backend = body.backend && !body.backend->empty();
  const auto kind = says_backend ? enum_value<AgentBackendKind>(*body.backend) : AgentBackendKind::rpc;
  if (!kind) return json_error_response(400, "backend must be rpc or quick");
  const auto answer = start_session(state, *kind, body);
  return answer ? json_response(*answer) : internal_error_response(answer.error());
}

http::Response post_command(AppState& state, http::Request& request) {
  const auto command = TRY_OR_ANSWER(http::read_body<Json>(request));
  const AgentAnswer answer = handle_agent_command(state, request.parameters[0], command);
  return answer.status == 200 ? json_response(answer.body)
                              : detailed_error_response(answer.status, answer.body);
}

struct StateQuery {
  std::optional<std::string> system_prompt;  // "0" leaves it out
  static const FieldList fields;
};
constexpr Field state_query_fields[]{field<&StateQuery::system_prompt>("systemPrompt")};
constexpr FieldList StateQuery::fields = state_query_fields;

http::Response get_session_state(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<StateQuery>(request));
  const std::string& id = request.parameters[0];
  const AgentBackendKind kind = session_backend_kind(state, id);
  if (const auto engine = state.engines->find(id)) engine->refresh_context_usage();
  const auto system_prompt = query.system_prompt == "0" ? SystemPrompt::left_out : SystemPrompt::shown;
  auto now = live_session_state(state, id, system_prompt);
  JsonObject answer{{"running", now.has_value()}, {"backend", enum_text(kind)}};
  if (now) answer["state"] = *std::move(now);
  return json_response(answer);
}

// A page that shows the session keeps its agent from going to sleep.
http::Response extend_lease(AppState& state, http::Request& request) {
  const std::string& id = request.parameters[0];
  const AgentBackendKind kind = session_backend_kind(state, id);
  const auto session = state.agents->find(id);
  if (session) session->touch();
  const auto engine = state.engines->find(id);
  if (engine) engine->touch();
  JsonObject answer{{"running", engine ? engine->busy() : session && session->running()},
                    {"awaitingInput", engine && !engine->questions().empty()},
                    {"subagentsActive", false},
                    {"backend", enum_text(kind)}};
  if (auto now = live_session_state(state, id, SystemPrompt::left_out)) answer["state"] = *std::move(now);
  return json_response(answer);
}

http::Response list_running(AppState& state, http::Request&) {
  // Pages fetch the list when its version has risen, also for sessions that others have made or deleted.
  (void)state.session_index.refresh(Detail::quick);
  return json_response(JsonObject{{"sessionListVersion", state.session_index.version()},
                                  {"runningSessionIds", to_json(running_session_ids(state))},
                                  {"awaitingInputSessionIds", to_json(waiting_session_ids(state))},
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
