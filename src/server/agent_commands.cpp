#include "server/agent_commands.h"

#include "core/agent/commands.h"
#include "core/agent/registry.h"
#include "harness/session/file.h"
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

// Who works on a session: one of the two.
struct Worker {
  AgentSessionRegistry::Session agent = nullptr;
  RpcPool::Session engine = nullptr;
};

// A switch may come between the look at who has the session and its opening. So whoever opens it looks at the
// file once more before anything starts there, as the pool does for engines: two writers would tear the
// conversation apart.
Result<Worker> open_session(AppState& state, const std::string& session_id) {
  while (true) {
    if (session_backend_kind(state, session_id) == AgentBackendKind::rpc) {
      const auto engine = state.engines->open(session_id);
      if (engine) return Worker{.engine = *engine};
      if (session_backend_kind(state, session_id) == AgentBackendKind::rpc)
        return std::unexpected(engine.error());
    } else {
      const auto agent = TRY(state.agents->open(session_id));
      const SessionPlace& place = agent->place();
      if (agent->running_backend() || recorded_session_backend(place.file) == AgentBackendKind::quick)
        return Worker{.agent = agent};
      state.agents->remove(place.id);
    }
  }
}

}  // namespace

AgentAnswer handle_agent_command(AppState& state, const std::string& session_id, const Json& command) {
  const auto type = string_member(command, "type");
  if (type == "set_backend") return set_backend(state, session_id, command);
  if (type == "reload") state.agents->remove(session_id);
  const auto worker = open_session(state, session_id);
  if (!worker)
    return refusal(worker.error().kind == ErrorKind::not_found ? 404 : 500, worker.error().message);
  const auto& [agent, engine] = *worker;
  auto data = engine ? run_engine_command(*engine, command) : run_agent_command(*agent, command);
  if (!data) return refusal(500, data.error().message);
  const auto kind = engine ? AgentBackendKind::rpc : AgentBackendKind::quick;
  return success(type == "get_state" ? add_backend(*std::move(data), kind) : *std::move(data));
}

Result<> wake_agent(AppState& state, const std::string& session_id) {
  const Worker worker = TRY(open_session(state, session_id));
  if (worker.agent) TRY(worker.agent->backend());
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
