// Commands for agent sessions, whoever runs them and however the command came.
#pragma once

#include <string>

#include "core/agent/session_records.h"
#include "server/state.h"

namespace corvid::server {

/// Status and body of an answer.
struct AgentAnswer {
  int status = 200;
  Json body;
};

/// The one way in for POST requests and stream clients.
AgentAnswer handle_agent_command(AppState& state, const std::string& session_id, const Json& command);

/// Has someone at work on the session, so that there is something to watch.
Result<> wake_agent(AppState& state, const std::string& session_id);

/// Who runs the session now, or would with its next command.
AgentBackendKind session_backend_kind(const AppState& state, const std::string& session_id);

/// Adds `backend` to a state, if it is one.
Json add_backend(Json state, AgentBackendKind kind);

}  // namespace corvid::server
