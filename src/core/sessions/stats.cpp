/*
 * Adds up the messages, tokens, cost and active time of a session, one entry after another.
 * SessionStats::add picks what to count by the entry's type and the message's role, and passes any
 * usage to add_usage. ActiveTime remembers only the time of the last entry it took, so it depends
 * on their order. Nothing recognizes an entry seen before: feeding it twice counts it twice.
 */
#include "core/sessions/stats.h"

#include "base/time.h"

namespace corvid {

constexpr Field token_stats_fields[]{
    field<&TokenStats::input>("input"),          field<&TokenStats::output>("output"),
    field<&TokenStats::cache_read>("cacheRead"), field<&TokenStats::cache_write>("cacheWrite"),
    field<&TokenStats::total>("total"),
};
constexpr FieldList TokenStats::fields = token_stats_fields;
// A new member of SessionStats reaches the JSON only when it is listed here too.
constexpr Field session_stats_fields[]{
    field<&SessionStats::user_messages>("userMessages"),
    field<&SessionStats::assistant_messages>("assistantMessages"),
    field<&SessionStats::tool_calls>("toolCalls"),
    field<&SessionStats::tool_results>("toolResults"),
    field<&SessionStats::total_messages>("totalMessages"),
    field<&SessionStats::tokens>("tokens"),
    field<&SessionStats::cost>("cost"),
};
constexpr FieldList SessionStats::fields = session_stats_fields;

namespace {

// Numbers that are missing count as 0, so incomplete usage still adds what it has.
void add_usage(const Json* usage, SessionStats& stats) {
  if (!usage) return;
  TokenStats& tokens = stats.tokens;
  tokens.input += number_member(*usage, "input").value_or(0);
  tokens.output += number_member(*usage, "output").value_or(0);
  tokens.cache_read += number_member(*usage, "cacheRead").value_or(0);
  tokens.cache_write += number_member(*usage, "cacheWrite").value_or(0);
  // Made anew from the four sums, so it always agrees with them; a total that the usage itself
  // states goes to reported_tokens instead.
  tokens.total = tokens.input + tokens.output + tokens.cache_read + tokens.cache_write;
  if (const Json* cost = find_member(*usage, "cost")) stats.cost += number_member(*cost, "total").value_or(0);
  if (const Json* total = find_member(*usage, "totalTokens"); total && total->is_int64())
    stats.reported_tokens += total->get_int64();
}

uint64_t count_tool_calls(const Json& message) {
  const Json* content = find_member(message, "content");
  // Content that is plain text has no blocks and so no calls.
  if (!content || !content->is_array()) return 0;
  return std::ranges::count_if(content->get_array(),
                               [](const Json& block) { return string_member(block, "type") == "toolCall"; });
}

}  // namespace

void SessionStats::add(const Json& entry) {
  const auto type = string_member(entry, "type");
  // These entries carry their usage themselves, while messages carry it one level deeper.
  if (type == "usage" || type == "compaction" || type == "branch_summary")
    add_usage(find_member(entry, "usage"), *this);
  if (type != "message") return;
  // Counted before the role is known, so the total can exceed the sum of the other counts: a user
  // message and a bashExecution make 2 in total, but 1 user message.
  total_messages++;
  const Json* message = find_member(entry, "message");
  if (!message) return;
  const auto role = string_member(*message, "role");
  if (role == "user") user_messages++;
  if (role == "toolResult") tool_results++;
  if (role == "assistant") {
    assistant_messages++;
    tool_calls += count_tool_calls(*message);
  }
  if (role == "toolResult" || role == "assistant") add_usage(find_member(*message, "usage"), *this);
}

// Adds the time since the previous entry unless the user acts, as the wait for the user isn't
// activity. User at 0 s, answer at 10 s, user at 60 s, answer at 65 s: 10 + 5 = 15 s.
void ActiveTime::add(const Json& entry) {
  const auto type = string_member(entry, "type");
  if (type != "message" && type != "compaction" && type != "branch_summary" && type != "custom_message")
    return;
  const auto time = parse_iso_time(string_member(entry, "timestamp").value_or(""));
  // Without a readable time the previous one stays, and the next step is measured from there.
  if (!time) return;
  const Json* message = type == "message" ? find_member(entry, "message") : nullptr;
  const auto role = message ? string_member(*message, "role") : std::nullopt;
  const bool user_acts = role == "user" || role == "bashExecution";
  // A clock that went backwards adds nothing, rather than taking time away.
  if (previous_ && !user_acts) total_ms_ += std::max<int64_t>(*time - *previous_, 0);
  previous_ = time;
}

}  // namespace corvid
