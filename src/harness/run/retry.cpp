#include "harness/run/retry.h"

#include <algorithm>
#include <string_view>

#include "ai/http_failure.h"
#include "base/text.h"
#include "harness/compaction/window.h"

namespace corvid {
namespace {

// Lower case. These come first: a used-up quota is often told with a passing error's status code.
constexpr std::string_view lasting_errors[] = {
    "gousagelimiterror",
    "freeusagelimiterror",
    "monthly usage limit reached",
    "available balance",
    "insufficient_quota",
    "out of budget",
    "quota exceeded",
    "billing",
};

constexpr std::string_view passing_errors[] = {
    "overloaded",
    "rate limit",
    "too many requests",
    "429",
    "500",
    "502",
    "503",
    "504",
    "524",
    "service unavailable",
    "server error",
    "server_error",
    "internal error",
    "provider returned error",
    "exceeded request buffer limit while retrying upstream",
    "network error",
    "connection error",
    "connection refused",
    "connection lost",
    "other side closed",
    "fetch failed",
    "getaddrinfo",
    "enotfound",
    "eai_again",
    "upstream connect",
    "reset before headers",
    "socket hang up",
    "socket connection was closed",
    "timed out",
    "timeout",
    "websocket closed",
    "websocket error",
    "ended without",
    "stream ended before message_stop",
    "stream ended before a terminal response event",
    "http2 request did not get a response",
    "retry delay",
    "you can retry your request",
    "try your request again",
    "please retry your request",
    "resourceexhausted",
};

}  // namespace

bool is_retryable_assistant_error(const AssistantMessage& reply) {
  // Such an error counts tokens, and among so many digits any status can be found.
  if (reply.stop_reason != StopReason::error || !reply.error_message || was_too_long(reply)) return false;
  const std::string told = reply.error_kind + *reply.error_message, error = to_lower(told);
  const auto is_told = [&](std::string_view phrase) { return error.contains(phrase); };
  // Google speaks of quota and billing even where only this minute's requests are used up.
  if (error.contains("please retry in ") && !error.contains("limit: 0,")) return true;
  if (std::ranges::any_of(lasting_errors, is_told)) return false;
  // The digits of a request's id can look like any status.
  const auto failure = read_http_failure(told);
  const int status = failure ? failure->status : 0;
  if (status == 401 || status == 402) return false;
  return status == 408 || status == 409 || status >= 500 || std::ranges::any_of(passing_errors, is_told);
}

bool RetryBudget::will_retry(const AssistantMessage& reply) const {
  return policy_.enabled && retries_ < policy_.max_retries && is_retryable_assistant_error(reply);
}

std::chrono::milliseconds RetryBudget::begin_retry(std::chrono::milliseconds asked_wait) {
  std::chrono::milliseconds delay = std::min(policy_.base_delay, policy_.max_delay);
  // Compared before it doubles, so that it can't overflow.
  for (uint32_t i = 0; i < retries_ && delay.count() > 0 && delay < policy_.max_delay; ++i)
    delay = delay > policy_.max_delay / 2 ? policy_.max_delay : delay * 2;
  ++retries_;
  return std::max(delay, std::min(asked_wait, policy_.max_delay));
}

}  // namespace corvid
