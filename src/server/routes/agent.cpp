// Agent sessions: starting them, giving them commands, and looking at them.
#include "server/routes/agent.h"
#include "core/agent/start.h"
#include "core/subagents/runtime.h"
#include "http/body.h"
#include "http/query.h"
#include "os/file.h"
#include "os/path.h"
#include "server/agent_commands.h"

namespace corvid::server {
namespace {

// Each named member is optional, so that new_session can answer a missing cwd with its own error.
// The message and the images stay plain Json because they are only handed on to the prompt.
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

// Leaves out message and images when the request had none, instead of sending them as null.
JsonObject first_prompt(const NewSessionBody& body) {
  JsonObject prompt{{"type", "prompt"}};
  if (body.message) prompt["message"] = *body.message;
  if (body.images) prompt["images"] = *body.images;
  // Runs last and overwrites, so a member of rest wins over one set above under the same key.
  for (const auto& [key, value] : body.rest) prompt.insert_or_assign(key, value);
  return prompt;
}

// Reads body.cwd without a check, so the caller must have made sure that it is there, as
// new_session does. A failed start comes back as the error, which new_session turns into status
// 500.
Result<Json> begin_session(AppState& state, AgentBackendKind kind, const NewSessionBody& body) {
  // One that is named from our folder must still be found when we start in another.
  NewSession session{.cwd = body.cwd->starts_with('/') ? *body.cwd : absolute_path(*body.cwd),
                     .backend = kind,
                     .choices = {.provider = body.provider,
                                 .model_id = body.model_id,
                                 .thinking_level = body.thinking_level,
                                 .tool_names = body.tool_names}};
  // A missing type also differs from "ensure_session", so such a request sends a first prompt too,
  // even if that prompt holds nothing but its type.
  if (body.type != "ensure_session") session.first_command = first_prompt(body);
  StartedSession started = TRY(start_session(*state.sessions, session));
  // Asked only after the start, so that the answer tells the model and thinking level that the
  // worker reports. The request may have named neither.
  const Json now = started.worker->state(SystemPrompt::left_out);
  return JsonObject{{"success", true},
                    {"sessionId", started.worker->place().id},
                    {"backend", enum_text(kind)},
                    {"data", std::move(started.data)},
                    {"model", member_or_null(now, "model")},
                    {"thinkingLevel", member_or_null(now, "thinkingLevel")}};
}

// Everything the client can get wrong is checked before begin_session, so a bad request gets
// status 400 and starts nothing.
http::Response new_session(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<NewSessionBody>(request));
  if (!body.cwd) return json_error_response(400, "cwd is required");
  if (!is_folder(*body.cwd))
    return detailed_error_response(400, {{"error", "Directory not found: " + *body.cwd},
                                         {"reason", "cwd-missing"},
                                         {"missingCwd", *body.cwd}});
  // An empty backend counts as none: both "" and a missing member give rpc, while a name that
  // enum_value doesn't know gives no value and ends in the 400 below.
  const bool says_backend = body.backend && !body.backend->empty();
  const auto kind = says_backend ? enum_value<AgentBackendKind>(*body.backend) : AgentBackendKind::rpc;
  if (!kind) return json_error_response(400, "backend must be rpc or quick");
  const auto answer = begin_session(state, *kind, body);
  return answer ? json_response(*answer) : internal_error_response(answer.error());
}

http::Response post_command(AppState& state, http::Request& request) {
  const auto command = TRY_OR_ANSWER(http::read_body<Json>(request));
  // parameters[0] is the {id} of the route's path.
  const AgentAnswer answer = handle_agent_command(state, request.parameters[0], command);
  // For a status other than 200 the whole body goes out, not just its error text, so the client
  // also gets the further members.
  return answer.status == 200 ? json_response(answer.body)
                              : detailed_error_response(answer.status, answer.body);
}

struct StateQuery {
  std::optional<std::string> system_prompt;  // "0" leaves it out
  static const FieldList fields;
};
constexpr Field state_query_fields[]{field<&StateQuery::system_prompt>("systemPrompt")};
constexpr FieldList StateQuery::fields = state_query_fields;

// A session without a worker is no error here: the answer says running false, names the backend
// and has no state member.
http::Response get_session_state(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<StateQuery>(request));
  const std::string& id = request.parameters[0];
  const AgentBackendKind kind = state.sessions->backend_kind(id);
  const auto worker = state.sessions->find(id);
  JsonObject answer{{"running", worker != nullptr}, {"backend", enum_text(kind)}};
  if (worker) {
    // Must come before worker_state, which reads the same worker for the answer.
    worker->refresh_state();
    // Just the exact value "0" leaves the system prompt out; without the parameter, or with
    // another value, it is shown.
    answer["state"] = worker_state(state, *worker,
                                   query.system_prompt == "0" ? SystemPrompt::left_out : SystemPrompt::shown);
  }
  return json_response(answer);
}

// A page that shows the session keeps its agent from going to sleep.
http::Response extend_lease(AppState& state, http::Request& request) {
  const std::string& id = request.parameters[0];
  // Done before the worker is looked up, so it also happens for an id that turns out to have none.
  state.sessions->touch(id);
  const AgentBackendKind kind = state.sessions->backend_kind(id);
  const auto worker = state.sessions->find(id);
  const auto parents = state.subagents->parents_at_work();
  // Here running means busy, whereas get_session_state calls a session running as soon as it has a
  // worker. Without a worker, running and awaitingInput are false, but subagentsActive can still
  // be true, as it comes from the list of parents.
  JsonObject answer{{"running", worker && worker->busy()},
                    {"awaitingInput", worker && !worker->questions().empty()},
                    {"subagentsActive", std::ranges::find(parents, id) != parents.end()},
                    {"backend", enum_text(kind)}};
  // Unlike get_session_state, this doesn't call refresh_state first, and it leaves the system
  // prompt out whatever the query says.
  if (worker) answer["state"] = worker_state(state, *worker, SystemPrompt::left_out);
  return json_response(answer);
}

http::Response list_running(AppState& state, http::Request&) {
  // Pages fetch the list when its version has risen, also for sessions that others have made or deleted.
  (void)state.session_index.refresh(Detail::quick);
  // The version is read after the refresh, so it covers what the refresh has found. The refresh's
  // result is dropped, so the list is answered in any case.
  return json_response(JsonObject{{"sessionListVersion", state.session_index.version()},
                                  {"runningSessionIds", to_json(state.sessions->running_ids())},
                                  {"awaitingInputSessionIds", to_json(state.sessions->waiting_ids())},
                                  {"completionNotificationSuppressedSessionIds", JsonArray()},
                                  {"subagentsActiveSessionIds", to_json(state.subagents->parents_at_work())},
                                  {"sessionUiStateRevision", state.session_ui.load().revision}});
}

http::Response list_backends(AppState&, http::Request&) {
  JsonArray list;
  for (const auto kind : {AgentBackendKind::rpc, AgentBackendKind::quick})
    list.push_back({{"id", enum_text(kind)}, {"name", backend_display_name(kind)}});
  http::Response response = json_response(list);
  // json_response forbids storing, but this list is the same for each request, so a browser may
  // keep it.
  response.headers.remove("Cache-Control");
  return response;
}

// The paths for backends, running and debug would also fit /api/agent/{id}, so those words can't
// serve as session ids in a GET of that form.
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

// The span only points at rows, which lives as long as the program, so it stays valid.
const std::span<const Route> agent_routes = rows;

}  // namespace corvid::server
