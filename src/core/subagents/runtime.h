// Agents that work for other agents: who works for whom, how each stands, and how their reports arrive.
//
// A sub-agent is a session like any other, with an agent of ours in it. What is special is kept here: it
// waits for its turn, works on one task, and tells the agent that asked for it. After a restart, only its
// session's file tells of it.
#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/guarded.h"
#include "base/task.h"
#include "core/agent/live_sessions.h"
#include "core/subagents/profile.h"
#include "core/subagents/record.h"
#include "core/subagents/slots.h"

namespace corvid {

struct SubagentRequest {
  SessionPlace parent;
  std::string profile;  // its name; empty: the usual one
  std::string task;
  std::string description;                     // for people
  std::optional<std::string> model = {};       // "provider/id"
  std::optional<bool> run_in_background = {};  // absent: as the profile says
};

/// Must end before the sessions do. Any thread may call.
class Subagents {
 public:
  explicit Subagents(LiveSessions& sessions);

  /// Returns as soon as the sub-agent has a session and stands in line. None starts for a run that was
  /// stopped: the token is that run's.
  Result<SubagentRecord> start(const SubagentRequest& request, const CancelToken& cancel);

  /// How one stands that works in this process, or has just done so.
  std::optional<SubagentRecord> find(const std::string& id) const;
  /// The same, or what its session's file says.
  std::optional<SubagentRecord> read(const std::string& id) const;
  /// Waits until it is done, for so long at most. Answers how it stands then.
  std::optional<SubagentRecord> wait_for(const std::string& id, std::chrono::milliseconds patience,
                                         const CancelToken& cancel) const;
  /// The parent has seen the result: it needs no report any more.
  void mark_result_collected(const std::string& id);

  /// Of those that worked in the background when the program ended, or whose report couldn't be brought: the
  /// external engine or another program had the conversation. One that has heard of it isn't told again.
  std::vector<SharedMessage> missed_reports(const SessionPlace& parent,
                                            const SessionStorage& conversation) const;

  /// Says something to one that isn't done. Before its task has begun, it follows the task.
  Result<> steer(const std::string& id, const std::string& message);
  /// Ends all that work or wait for that agent. False when there were none.
  bool end_work_for(const std::string& parent_id);

  /// The agents for which others work or wait.
  std::vector<std::string> parents_at_work() const;
  void set_max_concurrent(size_t count) { slots_.set_limit(count); }

  /// The program ends: all that is under way counts as interrupted. Returns at once.
  void stop() { tasks_.cancel(); }

 private:
  struct Run;
  using SharedRun = std::shared_ptr<Run>;
  struct Outcome {
    SubagentStatus status;
    std::optional<std::string> result = {};
    std::optional<std::string> error = {};
  };

  std::shared_ptr<NativeBackend> agent_of(const std::string& session_id) const;
  std::optional<Model> model_for(const SubagentRequest& request) const;
  SharedRun run_of(const std::string& id) const;
  Result<> begin(const SharedRun& run, const LiveSessions::Worker& worker);
  void carry_out(const SharedRun& run);
  Outcome work(const SharedRun& run);
  void finish(Run& run, Outcome outcome);
  void report(const SharedRun& run);
  void forget_what_is_over();

  LiveSessions& sessions_;
  SubagentSlots slots_;
  Guarded<std::map<std::string, SharedRun>> runs_;
  TaskGroup tasks_;
};

}  // namespace corvid
