// Starting a new session: its file, who works on it, what was chosen for it, and its first prompt.
#pragma once

#include "core/agent/live_sessions.h"

namespace corvid {

struct NewSession {
  std::string cwd;
  AgentBackendKind backend = AgentBackendKind::rpc;
  SessionChoices choices = {};
  std::optional<AgentSessionOptions> options = {};  // for our own agent only
  std::optional<std::string> parent_session = {};   // the file of the session it is made for
  std::optional<Json> first_command = {};           // usually a prompt
  std::string id = random_uuid();
  std::vector<std::pair<std::string_view, JsonObject>> entries = {};  // to begin its file with: type, members
};

struct StartedSession {
  LiveSessions::Worker worker;  // in use as long as this is held
  Json data = nullptr;          // what the first command answered
};

/// A start that fails leaves no session behind.
Result<StartedSession> start_session(LiveSessions& sessions, const NewSession& session);

/// Removes a session whose start has failed, unless it has heard something.
void discard_session(LiveSessions& sessions, const std::string& id, const std::string& file);

}  // namespace corvid
