#include "server/live_sessions.h"

#include "core/agent/commands.h"
#include "core/agent/registry.h"
#include "server/agent_commands.h"
#include "server/engine/commands.h"
#include "server/engine/pool.h"

namespace corvid::server {
namespace {

// Null when no engine works there. One that is still starting is waited for.
RpcPool::Session ready_engine(const AppState& state, const std::string& id) {
  RpcPool::Session engine = state.engines->find(id);
  return engine && engine->wait_until_settled() ? engine : nullptr;
}

}  // namespace

std::vector<std::string> running_session_ids(const AppState& state) {
  std::vector<std::string> ids = state.agents->running_ids();
  std::ranges::move(state.engines->running_ids(), std::back_inserter(ids));
  return ids;
}

std::vector<std::string> waiting_session_ids(const AppState& state) {
  return state.engines->waiting_ids();
}

std::optional<Json> live_session_state(const AppState& state, const std::string& id,
                                       SystemPrompt system_prompt) {
  if (const auto engine = state.engines->find(id)) return add_backend(engine->state(), AgentBackendKind::rpc);
  if (const auto session = state.agents->find(id))
    return add_backend(agent_state_json(*session, system_prompt), AgentBackendKind::quick);
  return std::nullopt;
}

Result<std::optional<SessionPlace>> fork_live_session(const AppState& state, const std::string& id,
                                                      const std::optional<std::string>& entry_id) {
  const auto engine = ready_engine(state, id);
  if (!engine) return std::nullopt;
  const bool at_entry = entry_id && !entry_id->empty();
  TRY(run_engine_command(
      *engine, at_entry ? Json{{"type", "fork"}, {"entryId", *entry_id}} : Json{{"type", "clone"}}));
  return engine->place();
}

void end_live_session(AppState& state, const std::string& id) {
  state.engines->remove(id);
  state.agents->remove(id);
}

Result<bool> rename_live_session(AppState& state, const std::string& id, const std::string& name) {
  const JsonObject command{{"type", "set_session_name"}, {"name", name}};
  if (const auto engine = ready_engine(state, id)) {
    TRY(run_engine_command(*engine, command));
    return true;
  }
  const auto session = state.agents->find(id);
  const auto backend = session ? session->running_backend() : nullptr;
  if (!backend) return false;
  TRY(run_agent_command(*backend, command));
  return true;
}

}  // namespace corvid::server
