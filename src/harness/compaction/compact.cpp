#include "harness/compaction/compact.h"

#include "harness/error.h"

namespace corvid {

Result<bool> compact_if_needed(AgentHarness& /*harness*/, const AgentHarness::Operation& /*run*/,
                               const HarnessSettings& /*settings*/,
                               const std::vector<SharedMessage>& /*messages*/) {
  return false;
}

Result<CompactionOutcome> compact(AgentHarness& /*harness*/,
                                  const std::optional<std::string>& /*instructions*/) {
  return harness_feature_not_implemented("compact");
}

}  // namespace corvid
