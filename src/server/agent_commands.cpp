#include "server/agent_commands.h"

#include "core/agent/commands.h"
#include "core/agent/registry.h"
#include "harness/session_file.h"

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
  const auto session = state.agents->find(session_id);
  if (session && session->running())
    return refusal(409, "Cannot change the agent backend while the session is running");
  const auto file = find_session_path(state.paths.sessions_dir, session_id);
  if (!file) return refusal(409, "Session not found");
  if (*kind == AgentBackendKind::rpc) return refusal(409, engine_missing);
  state.agents->remove(session_id);
  if (const auto recorded = record_session_backend(*file, *kind); !recorded)
    return refusal(409, recorded.error().message);
  return success(JsonObject{{"backend", enum_text(*kind)}});
}

AgentAnswer run_here(AppState& state, const std::string& session_id, const Json& command) {
  const auto type = string_member(command, "type");
  if (type == "reload") state.agents->remove(session_id);
  const auto session = state.agents->open(session_id);
  if (!session)
    return refusal(session.error().kind == ErrorKind::not_found ? 404 : 500, session.error().message);
  auto data = run_agent_command(**session, command);
  if (!data) return refusal(500, data.error().message);
  return success(type == "get_state" ? add_backend(*std::move(data), AgentBackendKind::quick)
                                     : *std::move(data));
}

}  // namespace

AgentAnswer handle_agent_command(AppState& state, const std::string& session_id, const Json& command) {
  if (string_member(command, "type") == "set_backend") return set_backend(state, session_id, command);
  if (const auto refused = refuse_engine_session(state, session_id))
    return refusal(refused->kind == ErrorKind::not_found ? 404 : 500, refused->message);
  return run_here(state, session_id, command);
}

std::optional<Error> refuse_engine_session(const AppState& state, const std::string& session_id) {
  if (session_backend_kind(state, session_id) == AgentBackendKind::quick) return std::nullopt;
  if (!find_session_path(state.paths.sessions_dir, session_id))
    return Error{"Session not found", ErrorKind::not_found};
  return Error{engine_missing, ErrorKind::not_supported};
}

Result<std::shared_ptr<AgentSession>> open_agent_session(AppState& state, const std::string& session_id) {
  if (auto refused = refuse_engine_session(state, session_id)) return std::unexpected(*std::move(refused));
  return state.agents->open(session_id);
}

AgentBackendKind session_backend_kind(const AppState& state, const std::string& session_id) {
  if (state.agents->find(session_id)) return AgentBackendKind::quick;
  const auto file = find_session_path(state.paths.sessions_dir, session_id);
  return file ? recorded_session_backend(*file) : AgentBackendKind::rpc;
}

Json add_backend(Json state, AgentBackendKind kind) {
  if (state.is_object()) state.get_object()["backend"] = enum_text(kind);
  return state;
}

}  // namespace corvid::server
