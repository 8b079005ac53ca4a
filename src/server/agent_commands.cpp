#include "server/agent_commands.h"

#include "core/agent/commands.h"
#include "core/agent/registry.h"
#include "harness/session_file.h"
#include "server/engine/commands.h"
#include "server/engine/pool.h"
#include "server/live_sessions.h"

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
  const auto engine = state.engines->find(session_id);
  if ((session && session->running()) || (engine && engine->busy()))
    return refusal(409, "Cannot change the agent backend while the session is running");
  const auto file = find_session_path(state.paths.sessions_dir, session_id);
  if (!file) return refusal(409, "Session not found");
  // Before the agent ends: whoever wakes the session from then on gets the new one.
  if (const auto recorded = record_session_backend(*file, *kind); !recorded)
    return refusal(409, recorded.error().message);
  end_live_session(state, session_id);
  return success(JsonObject{{"backend", enum_text(*kind)}});
}

using RunCommand = std::function<Result<Json>(const Json& command)>;

// Opens the session for whoever works on it, and answers the way to them.
Result<RunCommand> open_session(AppState& state, const std::string& session_id, AgentBackendKind kind) {
  if (kind == AgentBackendKind::rpc) {
    const auto engine = TRY(state.engines->open(session_id));
    return [engine](const Json& command) { return run_engine_command(*engine, command); };
  }
  const auto session = TRY(state.agents->open(session_id));
  return [session](const Json& command) { return run_agent_command(*session, command); };
}

}  // namespace

AgentAnswer handle_agent_command(AppState& state, const std::string& session_id, const Json& command) {
  const auto type = string_member(command, "type");
  if (type == "set_backend") return set_backend(state, session_id, command);
  const AgentBackendKind kind = session_backend_kind(state, session_id);
  if (type == "reload") state.agents->remove(session_id);
  const auto run_command = open_session(state, session_id, kind);
  if (!run_command)
    return refusal(run_command.error().kind == ErrorKind::not_found ? 404 : 500, run_command.error().message);
  auto data = (*run_command)(command);
  if (!data) return refusal(500, data.error().message);
  return success(type == "get_state" ? add_backend(*std::move(data), kind) : *std::move(data));
}

Result<> wake_agent(AppState& state, const std::string& session_id) {
  if (session_backend_kind(state, session_id) == AgentBackendKind::rpc) {
    TRY(state.engines->open(session_id));
  } else {
    const auto session = TRY(state.agents->open(session_id));
    TRY(session->backend());
  }
  return {};
}

AgentBackendKind session_backend_kind(const AppState& state, const std::string& session_id) {
  if (state.engines->find(session_id)) return AgentBackendKind::rpc;
  if (state.agents->find(session_id)) return AgentBackendKind::quick;
  const auto file = find_session_path(state.paths.sessions_dir, session_id);
  return file ? recorded_session_backend(*file) : AgentBackendKind::rpc;
}

Json add_backend(Json state, AgentBackendKind kind) {
  if (state.is_object()) state.get_object()["backend"] = enum_text(kind);
  return state;
}

}  // namespace corvid::server
