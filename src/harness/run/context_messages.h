// Messages that join the conversation without starting a run.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "harness/harness.h"

namespace corvid {

struct ContextAppend {
  std::string id;       // of the entry that the message is or will be
  bool queued = false;  // an operation is under way: the message waits for its next turn or its end
};
/// Stores and announces a message, behind those that have waited longer. Takes over the lock. A message
/// that can't be stored becomes a warning too.
Result<ContextAppend> append_context_message(AgentHarness& harness, AgentHarness::Lock held,
                                             SharedMessage message);

/// Stores and announces a word of the harness's own, such as why a run was stopped. `kind` is for whoever
/// shows it.
Result<> append_notice(AgentHarness& harness, std::string_view kind, const std::string& text);

/// Stores and announces what has waited, and returns it. What can't be stored goes on waiting.
Result<std::vector<SharedMessage>> flush_pending_context(AgentHarness& harness);

/// The end of every operation that went as it should: stores what has waited, says that a run has ended
/// (not for other operations, nor for a run that is only parked) and frees the harness.
Result<> drain_lane_after_run(AgentHarness& harness, AgentHarness::Operation& operation,
                              std::optional<OperationOutcome> run_outcome);

}  // namespace corvid
