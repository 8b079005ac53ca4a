// Commands for agent sessions, whoever runs them and however the command came.
#pragma once

#include <string>

#include "core/agent/session.h"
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

/// Who runs the session now, or would with its next command.
AgentBackendKind session_backend_kind(const AppState& state, const std::string& session_id);

/// The session for whoever works with it or watches it, opened if need be. Kind not_found: there is none.
Result<std::shared_ptr<AgentSession>> open_agent_session(AppState& state, const std::string& session_id);

/// Adds `backend` to a state, if it is one.
Json add_backend(Json state, AgentBackendKind kind);

/// Why nothing runs in the external engine.
inline constexpr const char* engine_missing = "The external engine is not available";
/// The error for a session that belongs to the engine; nothing when it is ours.
std::optional<Error> refuse_engine_session(const AppState& state, const std::string& session_id);

}  // namespace corvid::server
