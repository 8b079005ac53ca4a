/*
 * Finds what is worth telling beside a transcript: cache misses, dropped reasoning, the cost of
 * summaries and of keeping the cache warm. NoticeSource takes the stored entries in order and
 * numbers them; its notices() then places the findings in the tree of entries, given each one's
 * parent. EarlierReplies does the first two for a single message, compared with the replies added
 * before it. Both use the same helpers, which compare a reply with a baseline and learn the price
 * of cached tokens by model.
 */
#include "core/sessions/transcript_notices.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "base/time.h"
#include "harness/session/entry_json.h"

namespace corvid {
namespace {

// Stands for "no entry", as for the parent of a root.
constexpr size_t none = NoticeSource::no_entry;

std::string_view text_of(const Json& json, std::string_view key) {
  return string_member(json, key).value_or("");
}

// Missing JSON, a missing key and a value that isn't a number all give 0.
double number_of(const Json* json, std::string_view key) {
  const Json* value = json ? find_member(*json, key) : nullptr;
  return value && value->is_number() ? value->to_number<double>() : 0;
}

// Casting a double beyond the range of int64_t is undefined, so such numbers end at its limits.
// The bound is 2^63 because a double can hold it exactly, unlike INT64_MAX. Fractions are cut off:
// 2.9 gives 2.
int64_t to_count(double number) {
  constexpr double limit = 0x1p63;
  if (std::isnan(number)) return 0;
  if (number >= limit) return INT64_MAX;
  return number <= -limit ? INT64_MIN : static_cast<int64_t>(number);
}

/// The usage of a request, as its JSON stands in the session.
struct UsageView {
  // Points into the JSON it was made from, which must outlive the view. Null where there is no
  // usage, and all numbers are then 0.
  const Json* usage;

  explicit UsageView(const Json& holder) : usage(find_member(holder, "usage")) {}
  // All four counts must be there as numbers, even if they are 0.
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
    // Added as doubles, since the sum of three large counts could overflow.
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
  // A reply without full usage counts as none, so it changes neither baseline nor prices.
  return message && is_reply(*message) ? message : nullptr;
}

bool has_failed(const Json& message) {
  const auto reason = text_of(message, "stopReason");
  return reason == "error" || reason == "aborted";
}

// With the provider in it, one model offered by two providers has two prices.
std::string model_of(const Json& json) {
  return fmt::format("{}/{}", text_of(json, "provider"), text_of(json, "model"));
}

// Cache misses.

using Prices = std::unordered_map<std::string, double>;  // of one token read from the cache, by model

void learn_cache_price(Prices& prices, const Json& message) {
  const UsageView usage(message);
  // Without tokens read there is nothing to divide by, and the price known so far stays. A later
  // reply replaces it.
  if (const double read = number_of(usage.usage, "cacheRead"); read > 0)
    prices[model_of(message)] = usage.cost("cacheRead") / read;
}

/// The request that the next one is compared with.
struct CacheBaseline {
  std::string model;
  int64_t input_total;
  int64_t timestamp;
  // Whether the cache was in use, in this request or, as far as the caller passes it on, before.
  bool cached;
};

int64_t timestamp_of(const Json& message) {
  const Json* value = find_member(message, "timestamp");
  return value && value->is_int64() ? value->get_int64() : 0;
}

std::optional<CacheBaseline> cache_baseline(const Json& message, bool was_cached) {
  const UsageView usage(message);
  // With nothing returned here, callers keep the baseline they have.
  if (usage.input_total() <= 0) return std::nullopt;
  return CacheBaseline{model_of(message), usage.input_total(), timestamp_of(message),
                       was_cached || usage.tokens("cacheRead") > 0 || usage.tokens("cacheWrite") > 0};
}

// Warming counts as a request that used the cache, whatever its numbers say. Its time is the
// entry's own text, not a number as in messages.
std::optional<CacheBaseline> cache_warm_baseline(const Json& entry) {
  const UsageView usage(entry);
  if (!usage.valid() || usage.input_total() < 1) return std::nullopt;
  return CacheBaseline{model_of(entry), usage.input_total(),
                       parse_iso_time(text_of(entry, "timestamp")).value_or(0), true};
}

// What a request paid for again though an earlier one had already sent it.
struct CacheMiss {
  int64_t tokens;
  std::string model;
  double paid = 0;                     // for one token
  std::optional<double> cached_price;  // unless nothing was read from the cache
  bool model_changed = false;
  double idle_ms = 0;
};

std::optional<CacheMiss> find_cache_miss(const Json& message, const std::optional<CacheBaseline>& baseline) {
  const UsageView usage(message);
  const int64_t read = usage.tokens("cacheRead"), write = usage.tokens("cacheWrite");
  // A reply that neither read nor wrote the cache counts only if the cache was in use before.
  // Otherwise sessions without a cache would report a miss at every reply.
  if (!baseline || usage.input_total() <= 0 || (read == 0 && write == 0 && !baseline->cached))
    return std::nullopt;
  // No more can be reused than the earlier request held, or than this one holds. After 50,000
  // tokens, a request of 60,000 that read 10,000 missed 40,000; one shortened to 20,000 that read
  // them all missed none.
  const int64_t missed = std::min(baseline->input_total, usage.input_total()) - read;
  // Small gaps are passed over, and so are negative ones, where more was read than the baseline
  // held.
  if (missed <= 1024) return std::nullopt;

  CacheMiss miss{.tokens = missed, .model = model_of(message)};
  const double uncached = static_cast<double>(write) + usage.tokens("input");
  // The average over all tokens that weren't read from the cache: 0.15 for 30,000 tokens gives
  // 0.000005 each.
  if (uncached > 0) miss.paid = (usage.cost("input") + usage.cost("cacheWrite")) / uncached;
  if (read > 0) miss.cached_price = usage.cost("cacheRead") / read;
  miss.model_changed = miss.model != baseline->model;
  miss.idle_ms = static_cast<double>(timestamp_of(message)) - baseline->timestamp;
  return miss;
}

/// Nothing where it isn't worth a word.
std::optional<JsonObject> cache_miss_notice(const CacheMiss& miss, const Prices& prices) {
  // The request's own price for cached tokens comes first, then the one learned for its model, and
  // without either 0, which counts the full price as lost.
  const auto known_price = prices.find(miss.model);
  const double cached_price =
      miss.cached_price.value_or(known_price == prices.end() ? 0 : known_price->second);
  // Only the difference to the cached price is lost: 40,000 tokens at 0.000005 instead of
  // 0.0000005 cost 0.18 more. Never below 0, should cached tokens have been dearer.
  const double cost = std::max(miss.paid - cached_price, 0.0) * miss.tokens;
  // Either many tokens or a notable cost is enough: 5,000 tokens that cost 0.2 are reported.
  if (miss.tokens < 20'000 && cost < 0.1) return std::nullopt;

  JsonObject notice{{"kind", "cache_miss"}, {"missedTokens", miss.tokens}, {"missedCost", cost}};
  // A change of model explains the miss, so a pause is mentioned only without one, and from five
  // minutes on. Minutes are rounded: 330,000 ms give 6.
  if (miss.model_changed)
    notice["modelChanged"] = true;
  else if (miss.idle_ms >= 300'000)
    notice["idleMinutes"] = std::llround(miss.idle_ms / 60'000);
  return notice;
}

// Thinking that a service left out of what it read.

struct ReasoningDrops {
  // Points to a literal in reasoning_drops, so it stays valid after the message is gone. The
  // reasons are copied for the same purpose.
  std::string_view provider;
  size_t count = 0;
  std::vector<std::string> reasons;
};

std::optional<ReasoningDrops> reasoning_drops(const Json& message) {
  // Each row ties a type of diagnostic to its provider and to the one kind of change that counts
  // as dropped reasoning.
  constexpr struct {
    std::string_view diagnostic, provider, transformation;
  } kinds[] = {{"anthropic_input_transformations", "anthropic", "thinking_dropped"},
               {"openai_input_transformations", "openai", "reasoning"}};
  const Json* diagnostics = find_member(message, "diagnostics");
  if (!diagnostics || !diagnostics->is_array()) return std::nullopt;
  for (const Json& diagnostic : diagnostics->get_array()) {
    const auto kind =
        std::ranges::find(kinds, text_of(diagnostic, "type"), [](auto& row) { return row.diagnostic; });
    // With an error code, a path that isn't there gives null instead of an exception.
    boost::system::error_code missing;
    const Json* changes = diagnostic.find_pointer("/details/transformations", missing);
    if (kind == std::end(kinds) || !changes || !changes->is_array()) continue;
    ReasoningDrops drops{.provider = kind->provider};
    for (const Json& change : changes->get_array()) {
      if (text_of(change, "type") != kind->transformation) continue;
      ++drops.count;
      const auto reason = string_member(change, "reason");
      // Each reason is listed once, while the count above takes in every change.
      if (reason && !std::ranges::count(drops.reasons, *reason)) drops.reasons.emplace_back(*reason);
    }
    // The first diagnostic with any drops decides; later ones aren't added to it.
    if (drops.count > 0) return drops;
  }
  return std::nullopt;
}

/// Only what the reply before it didn't have already.
std::optional<JsonObject> reasoning_dropped_notice(const ReasoningDrops& drops,
                                                   const ReasoningDrops* previous) {
  // The same provider must have dropped more than last time: 3 after 3 says nothing, 5 after 3
  // reports 5, the whole count. With another provider any count is news.
  if (previous && previous->provider == drops.provider && drops.count <= previous->count) return std::nullopt;
  JsonObject notice{{"kind", "reasoning_dropped"}, {"provider", drops.provider}, {"count", drops.count}};
  if (!drops.reasons.empty()) notice["reasons"] = JsonArray(drops.reasons.begin(), drops.reasons.end());
  return notice;
}

// The tree of entries.

/// Finds for each entry the nearest one from it upwards that matches. Each entry is looked at once.
class NearestAbove {
 public:
  // Refers to both lists without copying them, so they must outlive this object. They are indexed
  // by the entries' numbers.
  NearestAbove(std::span<const size_t> parents, const std::vector<bool>& matches)
      : parents_(parents), matches_(matches), found_(parents.size(), unknown) {}

  // The entry itself can be the result; callers that want one strictly above pass its parent.
  // `none` gives `none`.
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
      if (matches_[entry]) {
        result = entry;
        break;
      }
    }
    // The whole path learns the answer, so a later walk from any of these entries, or from below
    // them, stops at once.
    for (const size_t below : passed) found_[below] = result;
    return result;
  }

 private:
  // Differs from `none`, which says that a search took place and found nothing.
  static constexpr size_t unknown = none - 1;
  const std::span<const size_t> parents_;
  const std::vector<bool>& matches_;
  std::vector<size_t> found_;
};

/// Whether the transcript shows the entry, so that notices can stand beside it.
bool is_shown(const Json& entry) {
  const auto type = text_of(entry, "type");
  if (type == "branch_summary") return !text_of(entry, "summary").empty();
  if (type == "custom_message") {
    // Only a literal true shows it; a missing or different value hides it.
    const Json* display = find_member(entry, "display");
    return display && *display == Json(true);
  }
  const Json* message = find_member(entry, "message");
  const auto role = message ? text_of(*message, "role") : "";
  return type == "compaction" || (type == "message" && role != "system" && role != "toolResult");
}

// Marks the leaf and all entries above it. Stopping at a marked one also ends the walk where links
// lead in a circle.
std::vector<bool> branch_above(std::span<const size_t> parents, size_t leaf) {
  std::vector<bool> branch(parents.size());
  for (; leaf != none && !branch[leaf]; leaf = parents[leaf]) branch[leaf] = true;
  return branch;
}

}  // namespace

struct NoticeSource::State {
  struct Reply {
    ReasoningDrops drops;
    // A failed reply gets no notice of its own, but the next one is still compared with it.
    bool failed;
  };
  struct Warming {
    double cost;
    std::optional<std::string> note;
  };
  struct Summary {
    std::string_view source;
    int64_t tokens;
    double cost;
  };

  void add_reply(size_t number, const Json& message);
  void add_summary(size_t number, const Json& entry, std::string_view source);

  // Both have one element for each entry added, and their size gives the next entry its number.
  std::vector<bool> shown, replies;  // whether an entry is one
  std::optional<CacheBaseline> baseline;
  Prices prices;
  // By the entries' numbers. There are few of each.
  std::vector<std::pair<size_t, CacheMiss>> misses;
  // A map, because notices() looks up an earlier reply by its number; the lists around it are only
  // walked through.
  std::map<size_t, Reply> drops;
  std::vector<std::pair<size_t, Warming>> warmings;
  std::vector<std::pair<size_t, Summary>> summaries;
};

// State is complete only in this file, so whatever creates, moves or destroys it has to be defined
// here.
NoticeSource::NoticeSource() : state_(std::make_unique<State>()) {}
NoticeSource::NoticeSource(NoticeSource&&) noexcept = default;
NoticeSource& NoticeSource::operator=(NoticeSource&&) noexcept = default;
NoticeSource::~NoticeSource() = default;

void NoticeSource::add(const Json& entry) {
  State& state = *state_;
  // The number is the position among all entries added, so even those without a finding must be
  // added. Otherwise the numbers wouldn't fit the parents given to notices().
  const size_t number = state.shown.size();
  const Json* message = assistant_message(entry);
  state.shown.push_back(is_shown(entry));
  state.replies.push_back(message != nullptr);
  const auto type = text_of(entry, "type");
  if (message) {
    state.add_reply(number, *message);
  } else if (type == "compaction" || type == "branch_summary") {
    // What follows a summary is sent in a new, mostly shorter form, so comparing it with the
    // request before would report misses that aren't any.
    state.baseline.reset();
    if (state.shown.back())
      state.add_summary(number, entry, type == "compaction" ? "compaction" : "branch_summary");
  } else if (type == "usage" && text_of(entry, "kind") == "cache_warm") {
    // The next reply is measured from the warming, so its idle time starts there too.
    if (auto next = cache_warm_baseline(entry)) state.baseline = std::move(next);
    if (string_member(entry, "id"))
      state.warmings.emplace_back(number,
                                  State::Warming{UsageView(entry).cost("total"), text_member(entry, "note")});
  }
}

// A miss is measured against the request before it in time, whatever its branch.
void NoticeSource::State::add_reply(size_t number, const Json& message) {
  const bool failed = has_failed(message);
  learn_cache_price(prices, message);
  // A failed reply reports no miss, but it can still become the baseline below.
  if (!failed)
    if (auto miss = find_cache_miss(message, baseline)) misses.emplace_back(number, *std::move(miss));
  // Comes after the search for a miss, or the reply would be compared with itself. That the cache
  // was once in use is carried along, so a later reply without any cache use still counts as a
  // miss.
  if (auto next = cache_baseline(message, baseline && baseline->cached)) baseline = std::move(next);
  if (auto found = reasoning_drops(message)) drops.emplace(number, Reply{*std::move(found), failed});
}

void NoticeSource::State::add_summary(size_t number, const Json& entry, std::string_view source) {
  const UsageView usage(entry);
  // A summary without usage gets no notice, while single missing counts only add 0.
  if (!usage.usage) return;
  double tokens = 0;
  for (const char* key : {"input", "output", "cacheRead", "cacheWrite"})
    tokens += number_of(usage.usage, key);
  summaries.emplace_back(number, Summary{source, to_count(tokens), usage.cost("total")});
}

// `parents` needs one element for each entry added, in the same order. The notices come grouped by
// kind, not in the order of entries.
std::vector<NoticeSource::Notice> NoticeSource::notices(std::span<const size_t> parents,
                                                        const std::optional<size_t>& leaf,
                                                        const NoticeSwitches& wanted) const {
  const State& state = *state_;
  std::vector<Notice> notices;
  const auto add = [&](size_t entry, std::optional<JsonObject> notice) {
    if (notice) notices.emplace_back(entry, *std::move(notice));
  };
  // Judged only now, with all prices learned so far, so a miss can be priced by a reply that came
  // after it.
  if (wanted.cache_misses)
    for (const auto& [entry, miss] : state.misses) add(entry, cache_miss_notice(miss, state.prices));
  if (wanted.reasoning_drops && !state.drops.empty()) {
    NearestAbove replies(parents, state.replies);
    for (const auto& [entry, reply] : state.drops) {
      // The nearest reply above may have dropped nothing, or there may be none. Neither is in the
      // map, and then all drops count as new.
      const auto previous = state.drops.find(replies.find(parents[entry]));
      if (!reply.failed)
        add(entry, reasoning_dropped_notice(
                       reply.drops, previous == state.drops.end() ? nullptr : &previous->second.drops));
    }
  }
  if (wanted.compaction_costs)
    for (const auto& [entry, summary] : state.summaries)
      add(entry, JsonObject{{"kind", "summary_cost"},
                            {"source", summary.source},
                            {"tokens", summary.tokens},
                            {"cost", summary.cost}});
  if (wanted.cache_warming && !state.warmings.empty()) {
    NearestAbove shown(parents, state.shown);
    // Without a leaf, every branch counts.
    const auto branch = leaf ? branch_above(parents, *leaf) : std::vector<bool>(parents.size(), true);
    for (const auto& [entry, warming] : state.warmings) {
      // The notice goes to the nearest shown entry above the warming, and is left out if there is
      // none or if the warming lies on another branch.
      const size_t anchor = shown.find(parents[entry]);
      if (!branch[entry] || anchor == none) continue;
      JsonObject notice{{"kind", "cache_warm"}, {"cost", warming.cost}};
      if (warming.note) notice["note"] = *warming.note;
      add(anchor, std::move(notice));
    }
  }
  return notices;
}

struct EarlierReplies::State {
  std::optional<ReasoningDrops> drops;  // of the newest reply
  std::optional<CacheBaseline> baseline;
  Prices prices;
};

EarlierReplies::EarlierReplies() : state_(std::make_unique<State>()) {}
EarlierReplies::~EarlierReplies() = default;

void EarlierReplies::add(const Json& message) {
  if (!is_reply(message)) return;
  // Set even when nothing was dropped, so that the next message is compared with this reply and
  // not an older one.
  state_->drops = reasoning_drops(message);
  // A reply without input leaves the earlier baseline in place.
  if (auto baseline = cache_baseline(message, false)) state_->baseline = std::move(baseline);
  learn_cache_price(state_->prices, message);
}

// Changes nothing in the state. Ask before add() gets the same message, or it would be compared
// with itself.
JsonArray EarlierReplies::notices_of(const Json& message, const NoticeSwitches& switches) const {
  JsonArray notices;
  // Failed messages get no notices, as in NoticeSource.
  if (!is_reply(message) || has_failed(message)) return notices;
  const auto add = [&](std::optional<JsonObject> notice) {
    if (notice) notices.push_back(*std::move(notice));
  };
  if (switches.cache_misses)
    if (const auto miss = find_cache_miss(message, state_->baseline))
      add(cache_miss_notice(*miss, state_->prices));
  if (switches.reasoning_drops)
    if (const auto drops = reasoning_drops(message))
      add(reasoning_dropped_notice(*drops, state_->drops ? &*state_->drops : nullptr));
  return notices;
}

// `page` and `ids` belong together by position, and the shorter one sets the end. Entries without
// notices don't get the key at all.
void add_transcript_notices_json(std::span<Json> page, std::span<const std::string> ids,
                                 const TranscriptNotices& notices) {
  for (size_t i = 0; i < std::min(page.size(), ids.size()); ++i)
    if (const auto own = notices.find(ids[i]); own != notices.end() && page[i].is_object())
      page[i].get_object()["transcriptNotices"] = own->second;
}

}  // namespace corvid
