// What the routes of stored sessions need to know of sessions with an agent in them.
#pragma once

#include "core/agent/state.h"
#include "server/state.h"

namespace corvid::server {

/// The sessions in which a run is active.
std::vector<std::string> running_session_ids(const AppState& state);
/// Those that wait for the user's answer.
std::vector<std::string> waiting_session_ids(const AppState& state);

/// What watchers are told of a session that someone works on; nothing when nobody does.
std::optional<Json> live_session_state(const AppState& state, const std::string& id,
                                       SystemPrompt system_prompt);

/// Has an engine that works on the session copy it up to an entry, or all of it, and go on in the copy.
/// Answers where that is, though its file may come later; nothing when no engine works there.
Result<std::optional<SessionPlace>> fork_live_session(const AppState& state, const std::string& id,
                                                      const std::optional<std::string>& entry_id);

/// Ends a session's agent, if it has one. Returns when nothing writes to the session's file any more.
void end_live_session(AppState& state, const std::string& id);

/// Renames a session through its agent. False when it has none.
Result<bool> rename_live_session(AppState& state, const std::string& id, const std::string& name);

}  // namespace corvid::server
