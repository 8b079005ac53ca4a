// Commands for agent sessions, however they came, and what is told of the sessions.
#pragma once

#include <optional>
#include <string>

#include "core/agent/live_sessions.h"
#include "server/state.h"

namespace corvid::server {

/// Status and body of an answer.
struct AgentAnswer {
  int status = 200;
  Json body;
};

/// The one way in for POST requests and stream clients.
AgentAnswer handle_agent_command(AppState& state, const std::string& session_id, const Json& command);

/// A worker's state, with `backend` for who it is, and with `equipmentChangedAt` while there are other tools
/// or instructions than its own.
Json worker_state(const AppState& state, const SessionWorker& worker, SystemPrompt system_prompt);

}  // namespace corvid::server
