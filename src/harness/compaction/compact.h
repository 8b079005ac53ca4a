// Shortens a conversation: a summary takes the place of its older part.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "harness/harness.h"

namespace corvid {

/// During a run, before its first request and between turns. `messages` are those that the model would
/// get next. True when a summary has taken the place of some: the context is to be built again then.
/// False when there is room, nothing to summarise, or no automatic compaction wanted.
Result<bool> compact_if_needed(AgentHarness& harness, const AgentHarness::Operation& run,
                               const HarnessSettings& settings, const std::vector<SharedMessage>& messages);

struct CompactionOutcome {
  OperationOutcome outcome;                  // `declined`: there was nothing to summarise
  SharedEntry entry = {};                    // of `completed`
  std::optional<OperationError> error = {};  // of `failed`
};

/// An operation of its own, at someone's request. An error means that it couldn't begin or be stored.
Result<CompactionOutcome> compact(AgentHarness& harness, const std::optional<std::string>& instructions);

}  // namespace corvid
