// Whether and when a failed reply is asked for again.
#pragma once

#include <chrono>
#include <cstdint>

#include "ai/message.h"

namespace corvid {

struct RetryPolicy {
  bool enabled = true;
  uint32_t max_retries = 3;
  std::chrono::milliseconds base_delay{2000};  // before the first retry; doubles with each
  std::chrono::milliseconds max_delay{60000};
};

/// Whether a reply failed for a while only, such as by an overloaded service. Its status tells, or its text.
bool is_retryable_assistant_error(const AssistantMessage& reply);

/// The retries of one run, or of one request that belongs to no run.
class RetryBudget {
 public:
  explicit RetryBudget(const RetryPolicy& policy) : policy_(policy) {}

  const RetryPolicy& policy() const { return policy_; }
  uint32_t retries() const { return retries_; }

  /// Whether this reply failed for a while only, and a retry is left. It never becomes part of the
  /// conversation then.
  bool will_retry(const AssistantMessage& reply) const;
  /// Takes a retry. Returns the pause before it: at least what the service asks for, up to the longest.
  std::chrono::milliseconds begin_retry(std::chrono::milliseconds asked_wait = {});

 private:
  const RetryPolicy policy_;
  uint32_t retries_ = 0;
};

}  // namespace corvid
