/*
 * Runs sample answers through parse_provider_usage and compares what comes out as JSON text, so
 * that a wrong value, a wrong order and a missing field all show up in one comparison. A last test
 * checks how much of a large answer is kept.
 */
#include "core/models/provider_usage.h"

#include <gmock/gmock.h>

namespace corvid {
namespace {

// Buckets come before metrics, one object to a line, whatever their order in the answer. The
// answer must be valid JSON, since its value is taken unchecked; an empty result means that
// nothing in it was usable.
std::string read(std::string_view provider, std::string_view answer) {
  const UsageReport report = parse_provider_usage(provider, parse_json(answer).value());
  std::string lines;
  for (const UsageBucket& bucket : report.buckets) lines += write_json(to_json(bucket)) + "\n";
  for (const UsageMetric& metric : report.metrics) lines += write_json(to_json(metric)) + "\n";
  return lines;
}

// In the weekly case 120 percent is cut to 100 used and 0 remaining, and the reset time
// 1700000000000, in milliseconds, becomes 1700000000 seconds.
TEST(ProviderUsage, IsReadAsEachProviderTellsIt) {
  const struct {
    std::string_view provider, answer, lines;
  } cases[] = {
      {"deepseek",
       R"({"balance_infos": [{"total_balance": "12.50"}, {"currency": "USD", "total_balance": 3}]})",
       R"({"id":"balance-CNY","label":"Balance","remaining":12.5,"unit":"currency","currency":"CNY"}
{"id":"balance-USD","label":"Balance","remaining":null,"unit":"currency","currency":"USD"}
)"},
      {"deepseek", R"({"total": 3})", ""},
      {"openrouter", R"({"data": {"usage": 5, "limit": null}})",
       R"({"id":"usage","label":"Usage","value":5.0,"unit":"currency","currency":"USD"}
)"},
      {"moonshotai-cn", R"({"cash_balance": 1, "available_balance": 2.5})",
       R"({"id":"available_balance","label":"Available balance","value":2.5,"unit":"currency","currency":"CNY"}
{"id":"cash_balance","label":"Cash balance","value":1.0,"unit":"currency","currency":"CNY"}
)"},
      {"opencode-go", R"({"usage": {"weekly": {"percent": 120, "resetsAt": "soon", "reset_at": 1700000000000},
           "other": {"usagePercent": 25, "resetAt": "2024-01-01T00:00:00Z"}, "bad": {"percent": -1}, "n": 1}})",
       R"({"id":"weekly","label":"Weekly","used":100.0,"remaining":0.0,"limit":100,"unit":"percent","resetsAt":1700000000}
{"id":"other","label":"other","used":25.0,"remaining":75.0,"limit":100,"unit":"percent","resetsAt":1704067200}
)"},
      {"minimax", R"({"a": {"b": 3}, "c": [7, {"d": 2}, 0, 0, 0, {"e": 1}], "f": "4"})",
       R"({"id":"a.b","label":"b","value":3.0}
{"id":"c.1.d","label":"d","value":2.0}
)"},
      {"minimax", R"([{"x": 1}])", R"({"id":".0.x","label":"x","value":1.0}
)"},
      {"minimax", "null", ""},
  };
  for (const auto& [provider, answer, lines] : cases) EXPECT_EQ(read(provider, answer), lines) << answer;
}

// An object is read to its end, but no further one is begun.
TEST(ProviderUsage, IsBounded) {
  // Both objects hold 25 numbers: a count of 25 and not 50 shows that "a" was read whole and "b"
  // added nothing.
  JsonObject many;
  for (int i = 0; i < 25; ++i) many[std::to_string(i)] = i;
  EXPECT_EQ(parse_provider_usage("kimi-coding", {{"a", many}, {"b", many}}).metrics.size(), 25);
}

}  // namespace
}  // namespace corvid
