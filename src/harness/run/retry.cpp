#include "harness/run/retry.h"

namespace corvid {

// Nothing is retried yet.
bool RetryBudget::will_retry(const AssistantMessage& /*reply*/) const {
  return false;
}

std::chrono::milliseconds RetryBudget::begin_retry() {
  ++retries_;
  return policy_.base_delay;
}

}  // namespace corvid
