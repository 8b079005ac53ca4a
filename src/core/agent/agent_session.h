// A session at which our own agent works. The agent starts with the first command that needs it.
#pragma once

#include <memory>
#include <mutex>

#include "base/time.h"
#include "core/agent/worker.h"

namespace corvid {

class AgentSession final : public SessionWorker {
 public:
  AgentSession(SessionPlace place, BackendSurroundings surroundings, SessionChoices choices = {})
      : place_(std::move(place)), around_(std::move(surroundings)), choices_(std::move(choices)) {}
  ~AgentSession() override { close(); }

  AgentBackendKind kind() const override { return AgentBackendKind::quick; }
  SessionPlace place() const override { return place_; }
  const AgentPaths& paths() const { return around_.paths; }
  /// What an agent of this session would be told that had these tools.
  std::string system_prompt(const std::vector<std::string>& tools) const {
    return around_.tool_sources.system_prompt(around_.paths, place_.cwd, tools, around_.options.prompt);
  }
  int64_t opened_at() const { return opened_at_; }  // milliseconds since 1970

  /// A start that failed leaves nothing, and the next call tries again.
  Result<> wake(const Json& command) override;
  Result<Json> run_command(const Json& command) override;
  struct Writer {
    std::shared_ptr<NativeBackend> agent;
    WritingTurn turn;
  };
  /// The agent, awake and knowing all that was said, also to other programs. It stays so as long as this is
  /// held.
  Result<Writer> take_turn(const Json& command = {});
  /// Null when none has started.
  std::shared_ptr<NativeBackend> running_backend() const;

  Json state(SystemPrompt system_prompt) const override;
  std::optional<std::string> newer_equipment(const CancelToken& cancel) const override;
  bool busy() const override;
  bool has_waiting_messages() const override;
  std::map<std::string, Json> questions() const override { return {}; }

  void stop() override;
  void close() override;
  bool over() const override { return ending_.cancelled(); }

 private:
  using Backend = std::shared_ptr<NativeBackend>;

  Result<Backend> backend_for(const Json& command);
  Result<Backend> start(const std::optional<Model>& preferred);
  void end_backend(const Backend& which = nullptr);

  const SessionPlace place_;
  const BackendSurroundings around_;
  const int64_t opened_at_ = now_ms();
  const CancelToken ending_;
  std::mutex transition_;   // held while the agent starts or ends
  SessionChoices choices_;  // until they are made
  Backend closed_;          // the last agent, until the next one has taken over what waits
  Guarded<Backend> backend_;
};

}  // namespace corvid
