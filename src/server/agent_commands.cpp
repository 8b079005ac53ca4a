#include "server/agent_commands.h"

namespace corvid::server {
namespace {

AgentAnswer refusal(int status, std::string_view reason) {
  return {status, JsonObject{{"error", reason}}};
}

AgentAnswer success(Json data) {
  return {200, JsonObject{{"success", true}, {"data", std::move(data)}}};
}

AgentAnswer set_backend(AppState& state, const std::string& session_id, const Json& command) {
  const auto word = string_member(command, "backend");
  if (!word) return refusal(400, "backend is required");
  const auto kind = enum_value<AgentBackendKind>(*word);
  if (!kind) return refusal(400, "backend must be rpc or quick");
  const auto changed = state.sessions->change_backend(session_id, *kind);
  if (!changed) return refusal(409, changed.error().message);
  return success(JsonObject{{"backend", enum_text(*kind)}});
}

Json add_backend(Json state, AgentBackendKind kind) {
  if (state.is_object()) state.get_object()["backend"] = enum_text(kind);
  return state;
}

}  // namespace

AgentAnswer handle_agent_command(AppState& state, const std::string& session_id, const Json& command) {
  const auto type = string_member(command, "type");
  if (type == "set_backend") return set_backend(state, session_id, command);
  const auto worker = state.sessions->wake(session_id, command);
  if (!worker)
    return refusal(worker.error().kind == ErrorKind::not_found ? 404 : 500, worker.error().message);
  auto data = (*worker)->run_command(command);
  if (!data) return refusal(500, data.error().message);
  return success(type == "get_state" ? add_backend(*std::move(data), (*worker)->kind()) : *std::move(data));
}

Json worker_state(const SessionWorker& worker, SystemPrompt system_prompt) {
  return add_backend(worker.state(system_prompt), worker.kind());
}

}  // namespace corvid::server
