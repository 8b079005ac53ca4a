// The events of one agent session as its watchers get them.
#pragma once

#include "server/state.h"
#include "server/stream/kind.h"

namespace corvid::server {

/// Opens the session and wakes its agent. The source stays with the session when the agent goes to sleep
/// or is started anew.
OpenedSource open_agent_source(AppState& state, const std::string& session_id);

/// The id under which a session's events are told: requests may also name its file.
Result<std::string> find_session_id(const AppState& state, const std::string& id_or_path);

/// What watchers need of an event; nothing when they need none of it.
std::optional<Json> filter_agent_event(Json event);

/// The first event that a watcher gets.
std::string connected_event(const AppState& state, const std::string& session_id);

}  // namespace corvid::server
