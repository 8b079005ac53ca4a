// The external engine as a session's worker: it gets a program of its own, with what was chosen for the
// session.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <string>

#include "core/agent/live_sessions.h"
#include "server/engine/rpc_session.h"
#include "server/engine/runtime.h"

namespace corvid::server {

struct EngineOptions {
  NimboCommand command;
  std::optional<std::string> agent_extension = {};  // runs inside each engine
  size_t limit = 8;                                 // how many engines may run
};
/// As the environment has it: CORVID_NIMBO_RPC_MAX_SESSIONS is the limit.
EngineOptions find_engine();

/// For the table of live sessions.
EngineWorkers engine_workers(EngineOptions options);

class EngineWorker final : public SessionWorker {
 public:
  EngineWorker(LiveSessions& sessions, SessionPlace place, SessionChoices choices,
               const EngineOptions& options)
      : options_(options),
        choices_(std::move(choices)),
        tool_sources_(sessions.tool_sources()),
        session_(sessions, std::move(place)) {}

  AgentBackendKind kind() const override { return AgentBackendKind::rpc; }
  SessionPlace place() const override { return session_.place(); }

  /// An engine starts once. When that fails, all who wait for it hear why, and the worker is over.
  Result<> wake(const Json& command) override;
  Result<Json> run_command(const Json& command) override;
  /// The same as `fork_at_rest` of its commands.
  Result<SessionPlace> fork(const std::string& entry_id);

  Json state(SystemPrompt) const override { return session_.state(); }
  std::optional<std::string> newer_equipment(const CancelToken& cancel) const override;
  void refresh_state() override {
    if (ready_) session_.refresh_context_usage();
  }
  bool busy() const override { return session_.busy(); }
  bool has_waiting_messages() const override { return session_.has_waiting_messages(); }
  std::map<std::string, Json> questions() const override { return session_.questions(); }
  Json debug_info() const { return session_.debug_info(); }

  void stop() override { session_.stop(); }
  void close() override { session_.close(); }
  bool over() const override { return session_.over(); }

 private:
  Result<> start();
  /// What an engine finds that begins now with these tools, or with the usual ones, in short; empty when its
  /// disk doesn't answer.
  std::string read_equipment(const std::optional<std::vector<std::string>>& chosen,
                             const CancelToken& cancel = CancelToken::none()) const;

  const EngineOptions options_;
  const SessionChoices choices_;
  const ToolSources& tool_sources_;
  std::mutex starting_;
  std::optional<Result<>> started_;
  std::atomic<bool> ready_ = false;  // it answers
  Guarded<std::string> equipment_;   // as this engine has found it
  RpcSession session_;
};

}  // namespace corvid::server
