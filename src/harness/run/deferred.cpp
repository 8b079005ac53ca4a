#include "harness/run/deferred.h"

#include "harness/error.h"

namespace corvid {

Result<RunOutcome> resume_deferred(AgentHarness& /*harness*/, const std::string& /*id*/) {
  return harness_feature_not_implemented("resume_deferred");
}

}  // namespace corvid
