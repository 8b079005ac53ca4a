// The agent sessions that the server works with, by their ids.
#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/guarded.h"
#include "core/agent/session.h"

namespace corvid {

/// Lives as long as the sessions that it gives out. Any thread may call.
class AgentSessionRegistry {
 public:
  using Session = std::shared_ptr<AgentSession>;

  AgentSessionRegistry(const AgentPaths& paths, AllowedRoots& workspace_roots)
      : paths_(paths), workspace_roots_(workspace_roots) {}

  /// Where the agents' tools come from: whoever adds to them does it before the first agent starts.
  ToolSources& tool_sources() { return tool_sources_; }

  /// A mere look: null when nobody has opened the session.
  Session find(const std::string& id) const;
  /// For whoever gives it a command: it isn't idle from then on. Opened from its file if need be, which
  /// must lie in the sessions directory. Kind not_found: there is no such file.
  Result<Session> open(const std::string& id);

  std::vector<std::string> ids() const;
  std::vector<std::string> running_ids() const;

  /// Returns when the session's run and its processes are over and nothing writes to its file any more.
  void remove(const std::string& id);
  /// Removes those that nobody has used for so long and that don't run. Returns their ids.
  std::vector<std::string> remove_idle(std::chrono::nanoseconds limit);
  /// Asks all agents to end what they do, and returns at once. They do nothing more.
  void stop_all();

  /// The events of a session, from before it has an agent until after.
  std::shared_ptr<SessionEvents> events(const std::string& id);

 private:
  using Sessions = std::unordered_map<std::string, Session>;

  std::vector<Session> all() const;
  void forget(const Session& session);

  const AgentPaths& paths_;
  AllowedRoots& workspace_roots_;
  ToolSources tool_sources_;
  Guarded<std::map<std::string, std::weak_ptr<SessionEvents>>> events_;
  Guarded<Sessions> sessions_;
};

}  // namespace corvid
