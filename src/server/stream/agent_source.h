// The events of one agent session as its watchers get them.
#pragma once

#include "server/stream/sources.h"

namespace corvid::server {

/// Opens the session and wakes its agent. The source stays with the session when the agent goes to sleep
/// or is started anew.
OpenedSource open_agent_source(AppState& state, const std::string& session_id);

/// What watchers need of an event; nothing when they need none of it.
std::optional<Json> filter_agent_event(Json event);

/// The first event that a watcher gets.
std::string connected_event(bool is_streaming, const std::vector<std::string>& pending_ui_ids = {});

}  // namespace corvid::server
