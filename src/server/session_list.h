// Stored sessions as the server's routes see them: with their projects.
#pragma once

#include "server/state.h"

namespace corvid::server {

/// All sessions, newest first. Of a file that somebody has copied only one is listed, since both have one id.
Result<std::vector<SessionInfo>> find_sessions(AppState& state, Detail detail);

/// The same, finished. Their folders are open to the console from then on.
Result<std::vector<SessionInfo>> list_sessions(AppState& state, Detail detail, const CancelToken& cancel);

/// Fills in what the files don't say: their projects, and whether sub-agents still work. Opens their
/// folders to the console.
void finish_sessions(AppState& state, std::vector<SessionInfo>& sessions, const CancelToken& cancel);

/// Adds working folders and project roots to the workspace.
void allow_session_folders(AppState& state, const std::vector<SessionInfo>& sessions);

}  // namespace corvid::server
