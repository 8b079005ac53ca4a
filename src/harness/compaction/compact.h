// Shortens a conversation: a summary takes the place of its older part.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "harness/harness.h"

namespace corvid {

struct CompactionOutcome {
  OperationOutcome outcome;                  // `declined`: there was no need, or nothing to summarise
  SharedEntry entry = {};                    // of `completed`
  std::optional<OperationError> error = {};  // of `failed`
};

/// During a run, before its first request and between turns. `messages` are those that the model would
/// get next, and `window` is how many tokens it takes; after `completed` the context is to be built again.
/// An error means that the conversation couldn't be read or the summary couldn't be stored.
Result<CompactionOutcome> compact_if_needed(AgentHarness& harness, const AgentHarness::Operation& run,
                                            const HarnessSettings& settings, uint64_t window,
                                            const std::vector<SharedMessage>& messages);

/// An operation of its own, at someone's request. An error means that it couldn't begin or be stored.
Result<CompactionOutcome> compact(AgentHarness& harness, const std::optional<std::string>& instructions);

}  // namespace corvid
