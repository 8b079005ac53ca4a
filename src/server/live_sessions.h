// What the routes of stored sessions need to know of sessions with an agent in them.
#pragma once

#include "server/state.h"

namespace corvid::server {

/// The sessions in which a run is active.
std::vector<std::string> running_session_ids(const AppState& state);

/// Ends a session's agent, if it has one. Returns when nothing writes to the session's file any more.
void end_live_session(AppState& state, const std::string& id);

/// Renames a session through its agent. False when it has none.
Result<bool> rename_live_session(AppState& state, const std::string& id, const std::string& name);

}  // namespace corvid::server
