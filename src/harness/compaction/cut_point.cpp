/*
 * Decides what a compaction summarises and what it keeps, and estimates how many tokens messages
 * take. prepare_compaction selects the entries still in the context, has find_compaction_cut_point
 * walk back from the newest, and splits what lies before the cut into whole history and the
 * beginning of a split turn. An earlier compaction's summary and file lists are carried over
 * beside the messages, so that they outlive repeated compactions. The session itself isn't changed
 * here.
 */
#include "harness/compaction/cut_point.h"

#include <algorithm>

#include "ai/context_size.h"
#include "harness/session/context.h"
#include "harness/session/messages.h"

namespace corvid {
namespace {

uint64_t length_of(const UserMessage& message) {
  const auto* text = std::get_if<SharedText>(&message.content);
  return text ? length_for_model(*text) : length_for_model(std::get<std::vector<Content>>(message.content));
}

// The kinds with data of their own are measured by that data; the plain content counts for the
// rest.
uint64_t length_of(const CustomMessage& message) {
  if (const auto data = branch_summary_data_of(message)) return length_for_model(data->summary);
  if (const auto data = compaction_summary_data_of(message)) return length_for_model(data->summary);
  if (const auto data = bash_execution_data_of(message))
    return length_for_model(data->command) + length_for_model(data->output);
  return length_for_model(message.content);
}

// Takes the kinds of message that have no overload of their own, such as replies and tool results.
uint64_t length_of(const auto& message) {
  return length_for_model(message.content);
}

bool has_role(const SessionEntry& entry, std::string_view role) {
  const auto* custom = entry.message<CustomMessage>();
  return custom && custom->role == role;
}

// Tool results stay with their calls.
bool may_begin_kept_part(const SharedEntry& entry) {
  using namespace custom_role;
  if (entry->as<BranchSummaryEntry>() || entry->message<UserMessage>() || entry->message<AssistantMessage>())
    return true;
  return std::ranges::any_of(std::array{notice, branch_summary, compaction_summary, bash_execution},
                             [&](std::string_view role) { return has_role(*entry, role); });
}

// An assistant's reply may begin the kept part but no turn, which is how a cut can fall inside a
// turn.
bool begins_turn(const SharedEntry& entry) {
  return entry->message<UserMessage>() || entry->as<BranchSummaryEntry>() ||
         has_role(*entry, custom_role::bash_execution);
}

// For `hi`, `a`, `more`, `b` with the cut at `b`, first_kept is 3 and turn_start is 2.
struct CutPoint {
  size_t first_kept = 0;
  size_t turn_start = 0;  // before `first_kept` when the cut falls inside a turn
};

int64_t tokens_of(const std::vector<SharedMessage>& messages) {
  int64_t tokens = 0;
  for (const SharedMessage& message : messages) tokens += estimate_message_tokens(*message);
  return tokens;
}

// `fresh`: how many of the entries the last compaction hasn't seen.
CutPoint find_compaction_cut_point(const ContextEntries& entries, const EntryMessages& messages, size_t fresh,
                                   const CompactionSettings& settings) {
  const auto fresh_begin = entries.end() - static_cast<ptrdiff_t>(fresh);
  // Stays the cut when the walk below never reaches keep_recent_tokens. Finding one here also
  // makes sure that the backward search for a beginning comes to an end.
  auto cut = std::ranges::find_if(entries, may_begin_kept_part);
  if (cut == entries.end()) return {};
  int64_t tokens = 0;
  for (auto entry = entries.end(); entry != entries.begin();) {
    // Other entries don't count towards what is kept.
    if (!(*--entry)->as<MessageEntry>()) continue;
    tokens += tokens_of(messages.of(entry - entries.begin()));
    if (tokens < settings.keep_recent_tokens) continue;
    // What would fill the window again is summarised, unless it is the newest there is.
    const auto first = tokens > settings.most_kept_tokens ? std::next(entry) : entry;
    // Searches forward, so that a cut on a tool result moves on to the next possible beginning and
    // the result is summarised with its call.
    cut = std::find_if(first, entries.end(), may_begin_kept_part);
    // Long results at the very end are kept with their reply, whatever they weigh.
    while (cut == entries.end() || !may_begin_kept_part(*cut)) --cut;
    // What the last compaction has kept is summarised now, unless somebody has asked for another one.
    if (const auto newer = std::find_if(fresh_begin, entries.end(), may_begin_kept_part);
        newer != entries.end() && !settings.keep_recent_again)
      cut = std::max(cut, newer);
    break;
  }

  const auto begin = entries.begin();
  auto turn_start = cut;
  while (turn_start != begin && !begins_turn(*turn_start)) --turn_start;
  // Without a beginning in sight there is no split turn, and everything before the cut is history.
  if (!begins_turn(*turn_start)) turn_start = cut;
  // Changed settings, names and the like belong to what follows them.
  while (cut != begin && cut != fresh_begin && !cut[-1]->as<MessageEntry>() &&
         !cut[-1]->as<CompactionEntry>())
    --cut;
  // The cut may have moved back past the start of the turn: with a user message at 3 and a
  // settings entry at 2, the cut is 2 while turn_start is still 3. The smaller one keeps the
  // history from reaching into the kept part.
  return {.first_kept = static_cast<size_t>(cut - begin),
          .turn_start = static_cast<size_t>(std::min(turn_start, cut) - begin)};
}

// Of the entries from `begin` to `end`. An earlier compaction's summary goes its own way.
std::vector<SharedMessage> messages_between(const ContextEntries& entries, const EntryMessages& messages,
                                            size_t begin, size_t end) {
  std::vector<SharedMessage> collected;
  for (size_t i = begin; i < end; ++i)
    if (!entries[i]->as<CompactionEntry>()) std::ranges::move(messages.of(i), std::back_inserter(collected));
  return collected;
}

// Goes by the calls and not by their results. A file that was both read and written lands in both
// sets, which read_only_files sorts out later.
void collect_file_operations(const std::vector<SharedMessage>& messages, FileOperations& operations) {
  for (const SharedMessage& message : messages) {
    const auto* reply = std::get_if<AssistantMessage>(message.get());
    for (const ToolCall& call : reply ? collect_tool_calls(reply->content) : std::vector<ToolCall>()) {
      const auto path = string_member(call.arguments, "path");
      if (!path) continue;
      if (call.name == "read") operations.read.emplace(*path);
      if (call.name == "write" || call.name == "edit") operations.modified.emplace(*path);
    }
  }
}

// A missing list, or one of another type, adds nothing, and members that aren't strings are
// skipped.
void collect_paths(const Json& details, std::string_view key, std::set<std::string>& paths) {
  const Json* list = find_member(details, key);
  if (!list || !list->is_array()) return;
  for (const Json& path : list->get_array())
    if (path.is_string()) paths.emplace(std::string_view(path.get_string()));
}

}  // namespace

int64_t estimate_message_tokens(const AgentMessage& message) {
  return static_cast<int64_t>(
      estimate_tokens(std::visit([](const auto& held) { return length_of(held); }, message)));
}

// Trusts the newest reply with a token count and estimates just what follows it: a count of 500
// and a later message of about 20 make 520. Without such a reply all the messages are estimated.
ContextTokenEstimate find_last_assistant_usage(const std::vector<SharedMessage>& messages) {
  // Replies no later than the summary were counted with the longer context that it has replaced.
  // Without a summary, -1 lets timestamps from 0 on through.
  int64_t compacted_at = -1;
  if (const auto* first = messages.empty() ? nullptr : std::get_if<CustomMessage>(messages[0].get()))
    if (first->role == custom_role::compaction_summary) compacted_at = first->timestamp;

  ContextTokenEstimate estimate;
  for (size_t i = messages.size(); i-- > 0;) {
    const auto* reply = std::get_if<AssistantMessage>(messages[i].get());
    if (reply && reply->timestamp > compacted_at)
      estimate.usage_tokens = static_cast<int64_t>(counted_tokens(*reply));
    // A reply that reports no usage is estimated like the other messages, and the search goes on.
    if (estimate.usage_tokens > 0) {
      estimate.last_usage_index = i;
      break;
    }
    estimate.trailing_tokens += estimate_message_tokens(*messages[i]);
  }
  estimate.tokens = estimate.usage_tokens + estimate.trailing_tokens;
  return estimate;
}

std::optional<PreparedCompaction> prepare_compaction(std::span<const SharedEntry> path,
                                                     const CompactionSettings& settings) {
  // A branch that ends with a compaction has nothing new to summarise. From here on there is at
  // least one entry.
  if (path.empty() || path.back()->as<CompactionEntry>()) return std::nullopt;
  // With an earlier compaction: that one, the entries that it has kept, and what came since.
  const ContextEntries entries = select_context_entries(path);
  // Its distance from the end is the number of fresh entries: 3 for a compaction at index 5 of 9.
  // Without a compaction it is the whole path.
  const auto last = std::find_if(path.rbegin(), path.rend(),
                                 [](const SharedEntry& entry) { return entry->as<CompactionEntry>(); });
  const ContextOptions options;
  const EntryMessages messages(entries, options);
  const CutPoint cut =
      find_compaction_cut_point(entries, messages, static_cast<size_t>(last - path.rbegin()), settings);

  PreparedCompaction prepared{
      .messages_to_summarize = messages_between(entries, messages, 0, cut.turn_start),
      .turn_prefix_messages = messages_between(entries, messages, cut.turn_start, cut.first_kept),
      .first_kept_entry_id = entries[cut.first_kept]->id};
  // Happens when the conversation is too short to reach keep_recent_tokens, for instance.
  if (prepared.messages_to_summarize.empty() && prepared.turn_prefix_messages.empty()) return std::nullopt;
  prepared.tokens_before = find_last_assistant_usage(build_session_context(path).messages).tokens;
  // The messages behind the earlier summary are gone from these entries, so its text and file
  // lists are the one record of them here.
  if (const auto* previous = entries[0]->as<CompactionEntry>()) {
    prepared.previous_summary = previous->summary;
    const Json& details = previous->details ? **previous->details : Json();
    collect_paths(details, "readFiles", prepared.file_operations.read);
    collect_paths(details, "modifiedFiles", prepared.file_operations.modified);
  }
  // Files in the kept part aren't listed yet; their calls are still in the context and are
  // collected once they are summarised themselves.
  collect_file_operations(prepared.messages_to_summarize, prepared.file_operations);
  collect_file_operations(prepared.turn_prefix_messages, prepared.file_operations);
  return prepared;
}

}  // namespace corvid
