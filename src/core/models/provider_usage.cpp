/*
 * Asks providers how much of a balance or plan is used, and brings their different answers into
 * one report. A table holds, for each provider that can be asked, the path and the function that
 * reads its answer. Fetching takes the host from the provider's address, sends the key there and
 * hands the parsed JSON to parse_provider_usage(), which works without the network. The readers
 * append buckets, which have a limit or a remainder, or plain metrics, and skip what they can't
 * read.
 */
#include "core/models/provider_usage.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/text.h"
#include "base/time.h"
#include "core/models/registry.h"
#include "http/client.h"

namespace corvid {

constexpr Field usage_bucket_fields[]{
    field<&UsageBucket::id>("id"),
    field<&UsageBucket::label>("label"),
    field<&UsageBucket::used>("used"),
    field<&UsageBucket::remaining>("remaining", Presence::or_null),
    field<&UsageBucket::limit>("limit"),
    field<&UsageBucket::unit>("unit"),
    field<&UsageBucket::currency>("currency"),
    field<&UsageBucket::resets_at>("resetsAt"),
};
constexpr FieldList UsageBucket::fields = usage_bucket_fields;
constexpr Field usage_metric_fields[]{
    field<&UsageMetric::id>("id"),
    field<&UsageMetric::label>("label"),
    field<&UsageMetric::value>("value"),
    field<&UsageMetric::unit>("unit"),
    field<&UsageMetric::currency>("currency"),
};
constexpr FieldList UsageMetric::fields = usage_metric_fields;
constexpr Field usage_report_fields[]{
    field<&UsageReport::provider_id>("providerId"), field<&UsageReport::provider_name>("providerName"),
    field<&UsageReport::captured_at>("capturedAt"), field<&UsageReport::buckets>("buckets"),
    field<&UsageReport::metrics>("metrics"),
};
constexpr FieldList UsageReport::fields = usage_report_fields;

namespace {

// Text that looks like a number is not taken; read_balance_buckets() parses such text itself.
std::optional<double> number(const Json* value) {
  if (!value || !value->is_number()) return std::nullopt;
  return value->to_number<double>();
}

/// The first member that is a number.
std::optional<double> first_number(const Json& object, std::initializer_list<std::string_view> keys) {
  // The order of the keys is their rank. A 0 counts as found, since the optional is tested and not
  // its value.
  for (const std::string_view key : keys)
    if (const auto found = number(find_member(object, key))) return found;
  return std::nullopt;
}

// Some services wrap their answer in "data", others don't. The result refers into `answer`, which
// has to outlive it.
const Json& data_of(const Json& answer) {
  const Json* data = find_member(answer, "data");
  return data ? *data : answer;
}

// Adds nothing when the member is missing or no number, so a report has no made-up zeros.
void add_money(const Json& object, std::string_view key, std::string_view label, std::string_view currency,
               UsageReport& report) {
  if (const auto value = number(find_member(object, key)))
    report.metrics.push_back({.id = std::string(key),
                              .label = std::string(label),
                              .value = *value,
                              .unit = "currency",
                              .currency = std::string(currency)});
}

// The ways in which providers answer.

void read_balance_buckets(const Json& answer, UsageReport& report) {
  const Json* balances = find_member(answer, "balance_infos");
  if (!balances || !balances->is_array()) return;
  for (const Json& balance : balances->get_array()) {
    // The currency is part of the id, which keeps the buckets of an account with several
    // currencies apart.
    const std::string currency(string_member(balance, "currency").value_or("CNY"));
    UsageBucket bucket{
        .id = "balance-" + currency, .label = "Balance", .unit = "currency", .currency = currency};
    const std::string_view text = string_member(balance, "total_balance").value_or("");
    double amount = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), amount);
    // The whole text has to be a finite number: "110.00" gives 110, while "110 CNY", "inf" and an
    // empty text leave `remaining` as it was. The bucket is added in any case.
    if (error == std::errc() && end == text.data() + text.size() && std::isfinite(amount))
      bucket.remaining = amount;
    report.buckets.push_back(std::move(bucket));
  }
}

void read_key_usage(const Json& answer, UsageReport& report) {
  add_money(data_of(answer), "usage", "Usage", "USD", report);
  add_money(data_of(answer), "limit", "Limit", "USD", report);
}

void read_balances(const Json& answer, UsageReport& report) {
  // The id of the provider decides, as the currency isn't read from the answer: "moonshotai-cn"
  // gets CNY, "moonshotai" USD.
  const std::string_view currency = report.provider_id.ends_with("-cn") ? "CNY" : "USD";
  add_money(data_of(answer), "available_balance", "Available balance", currency, report);
  add_money(data_of(answer), "voucher_balance", "Voucher balance", currency, report);
  add_money(data_of(answer), "cash_balance", "Cash balance", currency, report);
}

// Gives seconds, from an ISO time or a number under the first key that has a usable one. Text that
// doesn't parse lets the search go on.
std::optional<int64_t> reset_time(const Json& window) {
  for (const char* key : {"resetsAt", "resetAt", "resets_at", "reset_at"}) {
    const auto text = string_member(window, key);
    if (const auto time = text ? parse_iso_time(*text) : std::nullopt) return *time / 1000;
    if (auto time = number(find_member(window, key))) {
      // In seconds, 1e12 would be some 30,000 years ahead, so such a number has to be
      // milliseconds: 1700000000000 becomes 1700000000.
      if (*time >= 1e12) *time /= 1000;  // some count milliseconds
      // Converting a double outside the range of int64_t is undefined behaviour, so it is clamped
      // first.
      return static_cast<int64_t>(std::clamp(*time, -9e18, 9e18));
    }
  }
  return std::nullopt;
}

void read_plan_windows(const Json& answer, UsageReport& report) {
  const Json* usage = find_member(answer, "usage");
  // The windows are members of "usage", or of the answer itself when that is missing or no object.
  const Json& windows = usage && usage->is_object() ? *usage : answer;
  if (!windows.is_object()) return;
  for (const auto& [key, window] : windows.get_object()) {
    const auto percent = first_number(window, {"percent", "usagePercent", "usage_percent"});
    // Skips members that aren't windows, as they have no percentage.
    if (!percent || *percent < 0) continue;
    const std::string name(key);
    // Use beyond the plan is capped, so that `remaining` never falls below 0: 130 percent gives
    // 100 used and 0 left.
    const double used = std::min(*percent, 100.0);
    report.buckets.push_back({.id = name,
                              .label = name == "weekly"    ? "Weekly"
                                       : name == "rolling" ? "Rolling"
                                       : name == "monthly" ? "Monthly"
                                                           : name,
                              .used = used,
                              .remaining = 100 - used,
                              .limit = 100,
                              .unit = "percent",
                              .resets_at = reset_time(window)});
  }
}

// Takes all numbers that have a name, without looking into further values once there are 20.
void collect_usage_metrics(const Json& value, const std::string& path, std::vector<UsageMetric>& metrics) {
  // Checked on entry and not within the loops, so an object with 30 numbers of its own still adds
  // all 30. For {"a": [{"b": 1}]} the id is "a.0.b" and the label "b". Numbers directly in an
  // array have no name and are left out.
  if (metrics.size() >= 20) return;
  if (value.is_object()) {
    for (const auto& [key, member] : value.get_object()) {
      const std::string name(key), place = path.empty() ? name : path + "." + name;
      if (const auto found = number(&member))
        metrics.push_back({.id = place, .label = name, .value = *found});
      else
        collect_usage_metrics(member, place, metrics);
    }
  } else if (value.is_array()) {
    const JsonArray& items = value.get_array();
    // The first five items are enough for a summary and keep long lists from filling it.
    for (size_t i = 0; i < std::min<size_t>(items.size(), 5); ++i)
      collect_usage_metrics(items[i], fmt::format("{}.{}", path, i), metrics);
  }
}

void read_any_numbers(const Json& answer, UsageReport& report) {
  collect_usage_metrics(answer, "", report.metrics);
}

// One row for a provider. `read` gets the parsed answer and a report whose provider_id and
// provider_name are already set, which read_balances() relies on.
struct UsageSource {
  std::string_view provider;
  std::string_view name;
  std::string_view path;  // on the host where its models are
  void (*read)(const Json& answer, UsageReport& report);
};
// A new row is all it takes for publishes_usage() to say yes, but fetching also needs an address
// for the provider. Ids are compared exactly.
constexpr UsageSource sources[] = {
    {"deepseek", "DeepSeek", "/user/balance", read_balance_buckets},
    {"openrouter", "OpenRouter", "/api/v1/key", read_key_usage},
    {"moonshotai", "Moonshot AI", "/v1/users/me/balance", read_balances},
    {"moonshotai-cn", "Moonshot AI CN", "/v1/users/me/balance", read_balances},
    {"opencode-go", "OpenCode Go", "/zen/go/v1/usage", read_plan_windows},
    {"minimax", "MiniMax", "/v1/token_plan/remains", read_any_numbers},
    {"minimax-cn", "MiniMax CN", "/v1/token_plan/remains", read_any_numbers},
    {"kimi-coding", "Kimi For Coding", "/coding/v1/usages", read_any_numbers},
    {"openai-codex", "OpenAI Codex", "/backend-api/wham/usage", read_any_numbers},
    {"vercel-ai-gateway", "Vercel AI Gateway", "/v1/credits", read_any_numbers},
};

const UsageSource* find_source(std::string_view provider) {
  // The iterators of an array are pointers, so a hit can be returned as it is; the table is static
  // and outlives every caller.
  const auto* found = std::ranges::find(sources, provider, &UsageSource::provider);
  return found == std::end(sources) ? nullptr : found;
}

// "https://host" of an address below it.
std::string host_address(const AgentPaths& paths, std::string_view provider) {
  std::string address = provider_address(paths, provider).base_url;
  // The catalogue has no models of this plan, which the same host serves.
  if (address.empty() && provider == "opencode-go") address = "https://opencode.ai";
  const size_t host = address.find("://");
  return host == std::string::npos ? "" : address.substr(0, address.find('/', host + 3));
}

}  // namespace

bool publishes_usage(std::string_view provider) {
  return find_source(provider) != nullptr;
}

Result<UsageReport> fetch_provider_usage(const AgentPaths& paths, std::string_view provider,
                                         std::string_view key, const CancelToken& cancel) {
  const UsageSource* source = find_source(provider);
  const std::string host = host_address(paths, provider);
  // Comes before the request, so the key isn't sent anywhere when the path or the host is unknown.
  if (!source || host.empty()) return fail("{} can't be asked for its usage", provider);
  // A redirect isn't followed: it could carry the key to another host.
  http::ClientResponse response =
      TRY(http::send({.url = host + std::string(source->path),
                      .headers = {{"Authorization", fmt::format("Bearer {}", key)}},
                      .total_timeout = std::chrono::seconds(15)},
                     cancel));
  if (response.status() < 200 || response.status() > 299)
    return fail("{} answered with status {}", provider, response.status());
  const std::string text = TRY(response.read_all(65'536));
  // An answer that isn't JSON is no failure: the reader gets an empty value in its place.
  return parse_provider_usage(provider, parse_json(to_utf8(text)).value_or(Json()));
}

// For a provider without a row the report has just its id and the time, which is that of parsing
// and not one from the answer.
UsageReport parse_provider_usage(std::string_view provider, const Json& answer) {
  UsageReport report{.provider_id = std::string(provider), .captured_at = now_ms()};
  if (const UsageSource* source = find_source(provider)) {
    report.provider_name = source->name;
    source->read(answer, report);
  }
  return report;
}

}  // namespace corvid
