// The sessions at which the external engine works, one program each. Shaped like AgentSessionRegistry.
#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/guarded.h"
#include "base/task.h"
#include "core/agent/registry.h"
#include "server/engine/runtime.h"
#include "server/engine/session.h"

namespace corvid::server {

struct RpcPoolOptions {
  NimboCommand command;
  std::optional<std::string> agent_extension;  // runs inside each engine
  size_t limit = 8;                            // how many engines may run
};
/// As the environment has it: CORVID_NIMBO_RPC_MAX_SESSIONS is the limit.
RpcPoolOptions find_engine();

/// What a new session begins with.
struct RpcSessionOptions {
  std::optional<std::string> provider;  // counts together with the model
  std::optional<std::string> model_id;
  std::optional<std::string> thinking_level;
  std::optional<std::vector<std::string>> tool_names;
};

/// Any thread may call.
class RpcPool {
 public:
  using Session = std::shared_ptr<RpcSession>;

  /// Watchers of a session hear of it through `agents`, whoever works on it.
  RpcPool(const AgentPaths& paths, AgentSessionRegistry& agents, RpcPoolOptions options)
      : paths_(paths), agents_(agents), options_(std::move(options)) {}
  ~RpcPool() { close(); }

  /// A mere look: null when no engine works there.
  Session find(const std::string& id) const;
  /// For whoever gives it a command. Its engine is started if need be, once for all who ask; others then
  /// make room when they are idle. Kind not_found: there is no such session file. It is an error, too, when
  /// by its file the session has another backend, and with options, when the engine refuses one of them.
  Result<Session> open(const std::string& id, const RpcSessionOptions& options = {});

  /// Those in which a run is active, and those in which an extension waits for the user.
  std::vector<std::string> running_ids() const;
  std::vector<std::string> waiting_ids() const;
  JsonArray debug_info() const;

  /// Returns when the engine is gone with all that it has started.
  void remove(const std::string& id);
  /// Removes those that nobody has used for so long and that don't run. Returns their ids.
  std::vector<std::string> remove_idle(std::chrono::nanoseconds limit);
  /// Ends all engines at the same time. None starts from then on.
  void close();

 private:
  struct State {
    std::map<std::string, Session> sessions;
    bool closed = false;
  };

  Result<SessionPlace> locate(const std::string& id) const;
  Session use(const std::string& id);
  Result<bool> add(const Session& session);
  Result<> start(const Session& session, const RpcSessionOptions& options);
  void move(const std::string& old_id, const std::string& new_id);
  void forget(const Session& session);
  std::vector<Session> all() const;

  const AgentPaths& paths_;
  AgentSessionRegistry& agents_;
  const RpcPoolOptions options_;
  Guarded<State> state_;
  TaskGroup endings_;
};

}  // namespace corvid::server
