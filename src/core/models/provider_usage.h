// What is left of a provider's balance, credit or plan, as it says itself.
#pragma once

#include "base/cancel.h"
#include "base/record.h"
#include "core/settings/paths.h"

namespace corvid {

/// An allowance: money, or a plan's percentage.
struct UsageBucket {
  std::string id;
  std::string label;
  std::optional<double> used = {};
  std::optional<double> remaining = {};
  std::optional<int64_t> limit = {};
  std::string unit;
  std::optional<std::string> currency = {};
  std::optional<int64_t> resets_at = {};  // in seconds
  static const FieldList fields;
};

struct UsageMetric {
  std::string id;
  std::string label;
  double value = 0;
  std::optional<std::string> unit = {};
  std::optional<std::string> currency = {};
  static const FieldList fields;
};

struct UsageReport {
  std::string provider_id;
  std::string provider_name;
  int64_t captured_at = 0;
  std::vector<UsageBucket> buckets;
  std::vector<UsageMetric> metrics;
  static const FieldList fields;
};

/// Whether the program knows how to ask.
bool publishes_usage(std::string_view provider);
/// Asks a provider that publishes it, which takes 15 seconds at most. The key goes nowhere else.
Result<UsageReport> fetch_provider_usage(const AgentPaths& paths, std::string_view provider,
                                         std::string_view key, const CancelToken& cancel);
/// What an answer of such a provider holds. What can't be read is left out.
UsageReport parse_provider_usage(std::string_view provider, const Json& answer);

}  // namespace corvid
