// What watchers are told about a session's state.
#pragma once

#include "base/json.h"
#include "core/agent/agent_session.h"

namespace corvid {

/// Also of a session whose agent hasn't started. Never fails: what can't be read is null.
Json agent_state_json(const AgentSession& session, SystemPrompt system_prompt);
Json backend_state_json(const NativeBackend& backend, SystemPrompt system_prompt);

}  // namespace corvid
