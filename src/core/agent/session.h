// A session that the server works with. Its agent starts with the first command and ends when idle.
#pragma once

#include <chrono>
#include <memory>
#include <mutex>

#include "base/guarded.h"
#include "base/time.h"
#include "core/agent/backend.h"

namespace corvid {

class AgentSession {
 public:
  AgentSession(SessionPlace place, BackendSurroundings surroundings)
      : place_(std::move(place)), around_(std::move(surroundings)) {}

  const SessionPlace& place() const { return place_; }
  const AgentPaths& paths() const { return around_.paths; }
  const std::shared_ptr<SessionEvents>& events() const { return around_.events; }
  /// What an agent of this session would be told that had these tools.
  std::string system_prompt(const std::vector<std::string>& tools) const {
    return around_.tool_sources.system_prompt(around_.paths, place_.cwd, tools, around_.options.prompt);
  }

  /// Starts the agent unless it works already; commands that come together start one. A start that failed
  /// leaves nothing, and the next call tries again. `preferred` is the model to start with.
  Result<std::shared_ptr<NativeBackend>> backend(const std::optional<Model>& preferred = {});
  /// Null when none has started.
  std::shared_ptr<NativeBackend> running_backend() const;

  int64_t opened_at() const { return opened_at_; }  // milliseconds since 1970

  /// A run is active.
  bool running() const;
  /// Someone uses the session: it isn't idle.
  void touch();
  std::chrono::nanoseconds idle_time() const;

  /// Ends the agent for good. Returns when nothing writes to the session any more, also to those who call
  /// while another does.
  void close();
  bool closed() const;

 private:
  struct State {
    std::shared_ptr<NativeBackend> backend;
    std::chrono::steady_clock::time_point last_used = std::chrono::steady_clock::now();
    bool closed = false;
  };

  const SessionPlace place_;
  const BackendSurroundings around_;
  const int64_t opened_at_ = now_ms();
  const CancelToken closing_;
  std::mutex transition_;  // held while the agent starts or ends
  Guarded<State> state_;
};

}  // namespace corvid
