// What the turn loop gets from a run: replies of the model's provider, messages that waited, room in
// the model's window, and a place for all that is said.
#pragma once

#include <optional>
#include <vector>

#include "agent/agent_loop.h"
#include "harness/harness.h"
#include "harness/run/retry.h"
#include "harness/run/run_budget.h"
#include "harness/run/settle.h"

namespace corvid {

class RunHooks final : public AgentLoopHooks {
 public:
  RunHooks(AgentHarness& harness, const AgentHarness::Operation& run, const HarnessSettings& settings,
           const RetryPolicy& retry);

  AssistantEventStream stream_reply(const ProviderContext& context) override;
  std::vector<SharedMessage> convert_messages(std::vector<SharedMessage> messages) override;
  std::optional<std::vector<SharedMessage>> before_request(
      const std::vector<SharedMessage>& messages) override;
  bool should_stop() override { return budget_.count_turn() || next_run_is_due(); }
  std::vector<SharedMessage> take_steering_messages() override { return take_queued(QueueKind::steer); }
  std::vector<SharedMessage> take_follow_up_messages() override { return take_queued(QueueKind::follow_up); }
  void emit(const AgentEvent& event) override;

  /// After a reply that failed for a while, or a request that was too long for the model: notes the next
  /// attempt down, tells everyone, and waits or makes room. False when the run ends with that reply, also
  /// because it was aborted meanwhile.
  bool wait_for_retry(const std::vector<SharedMessage>& new_messages);

  /// Why something that was said couldn't be stored. It has aborted the run.
  const std::optional<Error>& storage_error() const { return storage_error_; }
  const RunBudget& budget() const { return budget_; }
  SettleTracker& settled() { return settled_; }

 private:
  bool settings_were_chosen() const;
  bool next_run_is_due() const;
  std::vector<SharedMessage> take_queued(QueueKind queue);
  bool will_make_room(const AssistantMessage& reply) const;
  void make_room();
  std::optional<std::vector<SharedMessage>> shorten(const std::vector<SharedMessage>& messages) const;
  void stop(Error storage_error);

  AgentHarness& harness_;
  const AgentHarness::Operation& run_;
  const HarnessSettings& settings_;
  RetryBudget retry_;
  RunBudget budget_;
  SettleTracker settled_;
  std::optional<Error> storage_error_;
  bool first_request_ = true;
  uint64_t window_;  // the model's, or what it has turned out to be
  uint32_t times_too_long_ = 0;
};

/// How a run asks its model.
StreamOptions request_options(const AgentHarness& harness, const HarnessSettings& settings,
                              const CancelToken& cancel);

/// The newest reply among messages; null when there is none.
SharedMessage find_last_reply(const std::vector<SharedMessage>& messages);

}  // namespace corvid
