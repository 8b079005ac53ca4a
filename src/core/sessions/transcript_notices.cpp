#include "core/sessions/transcript_notices.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "base/time.h"
#include "harness/session/entry_json.h"

namespace corvid {
namespace {

constexpr size_t none = SIZE_MAX;

std::string_view text_of(const Json& json, std::string_view key) {
  return string_member(json, key).value_or("");
}

double number_of(const Json* json, std::string_view key) {
  const Json* value = json ? find_member(*json, key) : nullptr;
  return value && value->is_number() ? value->to_number<double>() : 0;
}

int64_t to_count(double number) {
  constexpr double limit = 0x1p63;
  if (std::isnan(number)) return 0;
  if (number >= limit) return INT64_MAX;
  return number <= -limit ? INT64_MIN : static_cast<int64_t>(number);
}

/// The usage of a request, as its JSON stands in the session.
struct UsageView {
  const Json* usage;

  explicit UsageView(const Json& holder) : usage(find_member(holder, "usage")) {}
  bool valid() const {
    constexpr std::array keys{"input", "output", "cacheRead", "cacheWrite"};
    return usage && std::ranges::all_of(keys, [&](const char* key) {
             const Json* value = find_member(*usage, key);
             return value && value->is_number();
           });
  }
  int64_t tokens(std::string_view key) const { return to_count(number_of(usage, key)); }
  double cost(std::string_view key) const {
    return number_of(usage ? find_member(*usage, "cost") : nullptr, key);
  }
  int64_t input_total() const {
    return to_count(static_cast<double>(tokens("input")) + tokens("cacheRead") + tokens("cacheWrite"));
  }
};

/// A model's reply, with its usage.
bool is_reply(const Json& message) {
  return text_of(message, "role") == "assistant" && UsageView(message).valid();
}

/// The reply that an entry holds.
const Json* assistant_message(const Json& entry) {
  const Json* message = entry_message(entry, "assistant");
  return message && is_reply(*message) ? message : nullptr;
}

bool has_failed(const Json& message) {
  const auto reason = text_of(message, "stopReason");
  return reason == "error" || reason == "aborted";
}

std::string model_of(const Json& json) {
  return fmt::format("{}/{}", text_of(json, "provider"), text_of(json, "model"));
}

// Cache misses.

using Prices = std::unordered_map<std::string, double>;  // of one token read from the cache, by model

void learn_cache_price(Prices& prices, const Json& message) {
  const UsageView usage(message);
  if (const double read = number_of(usage.usage, "cacheRead"); read > 0)
    prices[model_of(message)] = usage.cost("cacheRead") / read;
}

Prices cache_read_prices(std::span<const Json> entries) {
  Prices prices;
  for (const Json& entry : entries)
    if (const Json* message = assistant_message(entry)) learn_cache_price(prices, *message);
  return prices;
}

/// The request that the next one is compared with.
struct CacheBaseline {
  std::string model;
  int64_t input_total;
  int64_t timestamp;
  bool cached;
};

int64_t timestamp_of(const Json& message) {
  const Json* value = find_member(message, "timestamp");
  return value && value->is_int64() ? value->get_int64() : 0;
}

std::optional<CacheBaseline> cache_baseline(const Json& message, bool was_cached) {
  const UsageView usage(message);
  if (usage.input_total() <= 0) return std::nullopt;
  return CacheBaseline{model_of(message), usage.input_total(), timestamp_of(message),
                       was_cached || usage.tokens("cacheRead") > 0 || usage.tokens("cacheWrite") > 0};
}

std::optional<CacheBaseline> cache_warm_baseline(const Json& entry) {
  const UsageView usage(entry);
  if (!usage.valid() || usage.input_total() < 1) return std::nullopt;
  return CacheBaseline{model_of(entry), usage.input_total(),
                       parse_iso_time(text_of(entry, "timestamp")).value_or(0), true};
}

std::optional<JsonObject> cache_miss_notice(const Json& message, const std::optional<CacheBaseline>& baseline,
                                            const Prices& prices) {
  const UsageView usage(message);
  const int64_t read = usage.tokens("cacheRead"), write = usage.tokens("cacheWrite");
  if (!baseline || usage.input_total() <= 0 || (read == 0 && write == 0 && !baseline->cached))
    return std::nullopt;
  const int64_t missed = std::min(baseline->input_total, usage.input_total()) - read;
  if (missed <= 1024) return std::nullopt;

  const std::string model = model_of(message);
  const double uncached = static_cast<double>(write) + usage.tokens("input");
  const double paid = uncached > 0 ? (usage.cost("input") + usage.cost("cacheWrite")) / uncached : 0;
  const auto known_price = prices.find(model);
  const double cached_price = read > 0                      ? usage.cost("cacheRead") / read
                              : known_price != prices.end() ? known_price->second
                                                            : 0;
  const double cost = std::max(paid - cached_price, 0.0) * missed;
  if (missed < 20'000 && cost < 0.1) return std::nullopt;

  JsonObject notice{{"kind", "cache_miss"}, {"missedTokens", missed}, {"missedCost", cost}};
  const double idle = static_cast<double>(timestamp_of(message)) - baseline->timestamp;
  if (model != baseline->model)
    notice["modelChanged"] = true;
  else if (idle >= 300'000)
    notice["idleMinutes"] = std::llround(idle / 60'000);
  return notice;
}

// Thinking that a service left out of what it read.

struct ReasoningDrops {
  std::string_view provider;
  size_t count = 0;
  std::vector<std::string_view> reasons;
};

std::optional<ReasoningDrops> reasoning_drops(const Json* message) {
  constexpr struct {
    std::string_view diagnostic, provider, transformation;
  } kinds[] = {{"anthropic_input_transformations", "anthropic", "thinking_dropped"},
               {"openai_input_transformations", "openai", "reasoning"}};
  const Json* diagnostics = message ? find_member(*message, "diagnostics") : nullptr;
  if (!diagnostics || !diagnostics->is_array()) return std::nullopt;
  for (const Json& diagnostic : diagnostics->get_array()) {
    const auto kind =
        std::ranges::find(kinds, text_of(diagnostic, "type"), [](auto& row) { return row.diagnostic; });
    boost::system::error_code missing;
    const Json* changes = diagnostic.find_pointer("/details/transformations", missing);
    if (kind == std::end(kinds) || !changes || !changes->is_array()) continue;
    ReasoningDrops drops{.provider = kind->provider};
    for (const Json& change : changes->get_array()) {
      if (text_of(change, "type") != kind->transformation) continue;
      ++drops.count;
      const auto reason = string_member(change, "reason");
      if (reason && !std::ranges::count(drops.reasons, *reason)) drops.reasons.push_back(*reason);
    }
    if (drops.count > 0) return drops;
  }
  return std::nullopt;
}

/// Only what the reply before it didn't have already.
std::optional<JsonObject> reasoning_dropped_notice(const Json& message, const Json* previous_message) {
  const auto drops = reasoning_drops(&message), previous = reasoning_drops(previous_message);
  if (!drops || (previous && previous->provider == drops->provider && drops->count <= previous->count))
    return std::nullopt;
  JsonObject notice{{"kind", "reasoning_dropped"}, {"provider", drops->provider}, {"count", drops->count}};
  if (!drops->reasons.empty()) notice["reasons"] = JsonArray(drops->reasons.begin(), drops->reasons.end());
  return notice;
}

// The tree of entries.

/// Finds for each entry the nearest one from it upwards that matches. Each entry is looked at once.
class NearestAbove {
 public:
  NearestAbove(const std::vector<size_t>& parents, std::function<bool(size_t)> matches)
      : parents_(parents), matches_(std::move(matches)), found_(parents.size(), unknown) {}

  size_t find(size_t entry) {
    std::vector<size_t> passed;
    size_t result = none;
    for (; entry != none; entry = parents_[entry]) {
      if (found_[entry] != unknown) {
        result = found_[entry];
        break;
      }
      found_[entry] = none;  // ends the walk where links lead in a circle
      passed.push_back(entry);
      if (matches_(entry)) {
        result = entry;
        break;
      }
    }
    for (const size_t below : passed) found_[below] = result;
    return result;
  }

 private:
  static constexpr size_t unknown = none - 1;
  const std::vector<size_t>& parents_;
  const std::function<bool(size_t)> matches_;
  std::vector<size_t> found_;
};

/// Whether the transcript shows the entry, so that notices can stand beside it.
bool is_shown(const Json& entry) {
  const auto type = text_of(entry, "type");
  if (type == "branch_summary") return !text_of(entry, "summary").empty();
  if (type == "custom_message") {
    const Json* display = find_member(entry, "display");
    return display && *display == Json(true);
  }
  const Json* message = find_member(entry, "message");
  const auto role = message ? text_of(*message, "role") : "";
  return type == "compaction" || (type == "message" && role != "system" && role != "toolResult");
}

class NoticeMaker {
 public:
  NoticeMaker(std::span<const Json> entries, const NoticeSwitches& switches)
      : entries_(entries), switches_(switches), parents_(entries.size(), none) {
    for (size_t i = 0; i < entries.size(); ++i)
      if (const auto id = string_member(entries[i], "id")) index_[*id] = i;
    for (size_t i = 0; i < entries.size(); ++i)
      if (const auto parent = string_member(entries[i], "parentId")) parents_[i] = find(*parent);
  }

  TranscriptNotices make(const std::optional<std::string>& leaf_id) {
    if (leaf_id) mark_branch(find(*leaf_id));
    if (switches_.cache_misses) note_cache_misses();
    for (size_t i = 0; i < entries_.size(); ++i) note_entry(i);
    return std::move(notices_);
  }

 private:
  size_t find(std::string_view id) const {
    const auto entry = index_.find(id);
    return entry == index_.end() ? none : entry->second;
  }

  void mark_branch(size_t leaf) {
    branch_.emplace(entries_.size());
    for (; leaf != none && !(*branch_)[leaf]; leaf = parents_[leaf]) (*branch_)[leaf] = true;
  }

  void add(size_t entry, std::optional<JsonObject> notice) {
    const auto id = string_member(entries_[entry], "id");
    if (notice && id) notices_[std::string(*id)].push_back(*std::move(notice));
  }

  // A miss is measured against the request before it in time, whatever its branch.
  void note_cache_misses() {
    const Prices prices = cache_read_prices(entries_);
    std::optional<CacheBaseline> baseline;
    for (size_t i = 0; i < entries_.size(); ++i) {
      const Json& entry = entries_[i];
      const auto type = text_of(entry, "type");
      if (type == "compaction" || type == "branch_summary") baseline.reset();
      std::optional<CacheBaseline> next;
      if (type == "usage" && text_of(entry, "kind") == "cache_warm") next = cache_warm_baseline(entry);
      if (const Json* message = assistant_message(entry)) {
        if (!has_failed(*message)) add(i, cache_miss_notice(*message, baseline, prices));
        next = cache_baseline(*message, baseline && baseline->cached);
      }
      if (next) baseline = std::move(next);
    }
  }

  void note_entry(size_t i) {
    const Json& entry = entries_[i];
    const auto type = text_of(entry, "type");
    const bool is_summary = type == "compaction" || (type == "branch_summary" && is_shown(entry));
    if (type == "usage" && text_of(entry, "kind") == "cache_warm" && switches_.cache_warming) note_warming(i);
    if (is_summary && switches_.compaction_costs) note_summary(i, type);
    const Json* message = switches_.reasoning_drops ? assistant_message(entry) : nullptr;
    if (!message || has_failed(*message)) return;
    const size_t previous = replies_.find(parents_[i]);
    add(i, reasoning_dropped_notice(*message,
                                    previous == none ? nullptr : assistant_message(entries_[previous])));
  }

  void note_warming(size_t i) {
    if (branch_ && !(*branch_)[i]) return;
    const size_t anchor = shown_.find(parents_[i]);
    if (anchor == none || !string_member(entries_[i], "id")) return;
    JsonObject notice{{"kind", "cache_warm"}, {"cost", UsageView(entries_[i]).cost("total")}};
    if (const auto note = string_member(entries_[i], "note")) notice["note"] = *note;
    add(anchor, std::move(notice));
  }

  void note_summary(size_t i, std::string_view source) {
    const UsageView usage(entries_[i]);
    if (!usage.usage) return;
    double tokens = 0;
    for (const char* key : {"input", "output", "cacheRead", "cacheWrite"})
      tokens += number_of(usage.usage, key);
    add(i, JsonObject{{"kind", "summary_cost"},
                      {"source", source},
                      {"tokens", to_count(tokens)},
                      {"cost", usage.cost("total")}});
  }

  const std::span<const Json> entries_;
  const NoticeSwitches switches_;
  std::unordered_map<std::string_view, size_t> index_;
  std::vector<size_t> parents_;
  std::optional<std::vector<bool>> branch_;
  NearestAbove shown_{parents_, [this](size_t entry) { return is_shown(entries_[entry]); }};
  NearestAbove replies_{parents_,
                        [this](size_t entry) { return assistant_message(entries_[entry]) != nullptr; }};
  TranscriptNotices notices_;
};

}  // namespace

TranscriptNotices compute_transcript_notices(std::span<const Json> entries,
                                             const std::optional<std::string>& leaf_id,
                                             const NoticeSwitches& switches) {
  if (!switches.any()) return {};
  return NoticeMaker(entries, switches).make(leaf_id);
}

struct EarlierReplies::State {
  Json diagnostics;  // of the newest reply, as a message that has nothing else
  std::optional<CacheBaseline> baseline;
  Prices prices;
};

EarlierReplies::EarlierReplies() : state_(std::make_unique<State>()) {}
EarlierReplies::~EarlierReplies() = default;

void EarlierReplies::add(const Json& message) {
  if (!is_reply(message)) return;
  const Json* diagnostics = find_member(message, "diagnostics");
  state_->diagnostics = diagnostics ? Json(JsonObject{{"diagnostics", *diagnostics}}) : Json();
  if (auto baseline = cache_baseline(message, false)) state_->baseline = std::move(baseline);
  learn_cache_price(state_->prices, message);
}

JsonArray EarlierReplies::notices_of(const Json& message, const NoticeSwitches& switches) const {
  JsonArray notices;
  if (!is_reply(message) || has_failed(message)) return notices;
  if (switches.cache_misses)
    if (auto notice = cache_miss_notice(message, state_->baseline, state_->prices))
      notices.push_back(*std::move(notice));
  if (switches.reasoning_drops)
    if (auto notice = reasoning_dropped_notice(message, &state_->diagnostics))
      notices.push_back(*std::move(notice));
  return notices;
}

void add_transcript_notices_json(std::span<Json> page, std::span<const std::string> ids,
                                 const TranscriptNotices& notices) {
  for (size_t i = 0; i < std::min(page.size(), ids.size()); ++i)
    if (const auto own = notices.find(ids[i]); own != notices.end() && page[i].is_object())
      page[i].get_object()["transcriptNotices"] = own->second;
}

}  // namespace corvid
