#include "server/live_sessions.h"

#include "core/agent/commands.h"
#include "core/agent/registry.h"

namespace corvid::server {

std::vector<std::string> running_session_ids(const AppState& state) {
  return state.agents->running_ids();
}

void end_live_session(AppState& state, const std::string& id) {
  state.agents->remove(id);
}

Result<bool> rename_live_session(AppState& state, const std::string& id, const std::string& name) {
  const auto session = state.agents->find(id);
  const auto backend = session ? session->running_backend() : nullptr;
  if (!backend) return false;
  TRY(run_agent_command(*backend, JsonObject{{"type", "set_session_name"}, {"name", name}}));
  return true;
}

}  // namespace corvid::server
