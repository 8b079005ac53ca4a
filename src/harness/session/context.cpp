/*
 * Builds what the model is told from the path between root and leaf. build_session_context() reads
 * the settings, selects the entries that still count after the newest compaction, passes them
 * through the transformers and has EntryMessages turn each one into messages. Edits are gathered
 * from that final list, so one that was compacted away or removed by a transformer has no effect.
 */
#include "harness/session/context.h"

#include "base/diagnostics.h"
#include "harness/session/messages.h"

namespace corvid {
namespace {

// Goes from the newest entry to the oldest, so the first find of each kind wins: with "high" set
// early and "low" later, "low" is met first and "high" is ignored. The level is kept in a local
// optional because the context's own field starts as "off" and can't tell whether one was found.
void read_settings(std::span<const SharedEntry> path, SessionContext& context) {
  std::optional<std::string> thinking_level;
  for (size_t i = path.size(); i-- > 0;) {
    const SessionEntry& entry = *path[i];
    if (context.model && thinking_level && context.active_tool_names) break;
    if (const auto* level = entry.as<ThinkingLevelEntry>(); level && !thinking_level)
      thinking_level = level->thinking_level;
    if (const auto* tools = entry.as<ActiveToolsEntry>(); tools && !context.active_tool_names)
      context.active_tool_names = tools->active_tool_names;
    // A reply counts as much as an explicit change of model; whichever is newer decides.
    if (!context.model) context.model = model_of(entry);
  }
  if (thinking_level) context.thinking_level = *std::move(thinking_level);
}

// What other programs write as a message of the role "system"; null for anything else.
const Json* system_message_of(const SessionEntry& entry) {
  const auto* raw = entry.as<RawEntry>();
  if (!raw || raw->type() != "message") return nullptr;
  const Json* message = find_member(raw->value, "message");
  return message && string_member(*message, "role") == "system" ? message : nullptr;
}

std::vector<Content> text_block(std::string_view text) {
  return {TextContent{text}};
}

// A text or a list of blocks; nothing for anything else.
std::optional<std::vector<Content>> read_content_blocks(const Json* value) {
  if (!value) return std::nullopt;
  if (value->is_string()) return text_block(value->get_string());
  // A list that can't be read counts as no content at all. message_of_raw() then makes a message
  // without blocks, while replace_content() leaves the old message alone.
  auto blocks = from_json<std::vector<Content>>(*value);
  return blocks ? std::optional(*std::move(blocks)) : std::nullopt;
}

// The entry must hold a RawEntry, which messages_of() checks before the call. Raw entries of other
// types, "context_edit" among them, give no message of their own.
std::optional<CustomMessage> message_of_raw(const SessionEntry& entry) {
  const Json& value = entry.as<RawEntry>()->value;
  if (const Json* system = system_message_of(entry))
    return CustomMessage{.role = "system",
                         .content = text_block(string_member(*system, "content").value_or("")),
                         .data = *system,
                         .timestamp = entry.timestamp};
  if (entry.as<RawEntry>()->type() != "custom_message") return std::nullopt;
  const Json* details = find_member(value, "details");
  return CustomMessage{
      .role = std::string(string_member(value, "customType").value_or("custom")),
      .content = read_content_blocks(find_member(value, "content")).value_or(std::vector<Content>()),
      .data = details ? SharedJson(*details) : SharedJson(),
      .timestamp = entry.timestamp};
}

// An empty branch summary says nothing and is left out, while a compaction gives its message in
// any case. Entries of other kinds, such as a change of model, end up here too and yield nothing.
std::optional<CustomMessage> message_of_summary(const SessionEntry& entry) {
  if (const auto* compaction = entry.as<CompactionEntry>())
    return build_compaction_summary_message({compaction->summary, compaction->tokens_before},
                                            entry.timestamp);
  const auto* branch = entry.as<BranchSummaryEntry>();
  if (!branch || branch->summary.empty()) return std::nullopt;
  return build_branch_summary_message({branch->summary, branch->from_id}, entry.timestamp);
}

std::vector<SharedMessage> messages_of(const ContextEntries& entries, size_t index,
                                       const ContextOptions& options) {
  const SessionEntry& entry = *entries[index];
  if (const auto* held = entry.as<MessageEntry>()) {
    const auto* reply = entry.message<AssistantMessage>();
    // A deferred reply stays in the session but isn't shown to the model.
    if (reply && reply->stop_reason == StopReason::deferred) return {};
    return {held->message};
  }
  if (const auto* custom = entry.as<CustomEntry>()) {
    const auto converter = options.converters.find(custom->custom_type);
    return converter == options.converters.end() ? std::vector<SharedMessage>()
                                                 : converter->second(entry, index, entries);
  }
  // The order of the checks matters: message_of_raw() relies on a raw entry, and everything that
  // is left goes to message_of_summary().
  auto message = entry.as<RawEntry>() ? message_of_raw(entry) : message_of_summary(entry);
  if (!message) return {};
  return {std::make_shared<const AgentMessage>(*std::move(message))};
}

SharedMessage replace_content(const SharedMessage& message, const Json& replacement) {
  const Json* content = find_member(replacement, "content");
  auto blocks = read_content_blocks(content);
  if (!blocks) return message;
  // The message is shared with the entry in the session, so a copy is edited and the stored one
  // stays as it was.
  AgentMessage edited = *message;
  // A plain string stays a text in a user message; for other messages it has become a list with
  // one text block. content isn't null here, since blocks were read from it.
  if (auto* user = std::get_if<UserMessage>(&edited); user && content->is_string())
    user->content = SharedText(std::string_view(content->get_string()));
  else
    std::visit([&](auto& held) { held.content = *std::move(blocks); }, edited);
  return std::make_shared<const AgentMessage>(std::move(edited));
}

}  // namespace

std::optional<ContextModel> model_of(const SessionEntry& entry) {
  if (const auto* change = entry.as<ModelChangeEntry>())
    return ContextModel{change->provider, change->model_id};
  if (const auto* reply = entry.message<AssistantMessage>())
    return ContextModel{reply->provider, reply->model};
  return std::nullopt;
}

EntryMessages::EntryMessages(const ContextEntries& entries, const ContextOptions& options)
    : entries_(entries), options_(options) {
  // Raw entries "context_edit" replace what another entry says, or remove it.
  for (const SharedEntry& entry : entries) {
    const auto* raw = entry->as<RawEntry>();
    if (!raw || raw->type() != "context_edit") continue;
    // A missing or null replacement is stored as null, which of() takes as removal. When several
    // edits name the same target, the last in the list wins. Keys and values point into the
    // entries' JSON, so nothing is copied.
    const Json* replacement = find_member(raw->value, "replacement");
    if (const auto target = string_member(raw->value, "targetId"))
      edits_[*target] = replacement && !replacement->is_null() ? replacement : nullptr;
  }
}

std::vector<SharedMessage> EntryMessages::of(size_t index) const {
  const auto edit = edits_.empty() ? edits_.end() : edits_.find(entries_[index]->id);
  // Found with null means removed, found with a value means replaced, and not found leaves the
  // entry's messages as they are.
  if (edit != edits_.end() && !edit->second) return {};
  std::vector<SharedMessage> messages = messages_of(entries_, index, options_);
  if (edit != edits_.end())
    for (SharedMessage& message : messages) message = replace_content(message, *edit->second);
  return messages;
}

ContextEntries select_context_entries(std::span<const SharedEntry> path) {
  const auto found = std::find_if(path.rbegin(), path.rend(),
                                  [](const SharedEntry& entry) { return entry->as<CompactionEntry>(); });
  if (found == path.rend()) return {path.begin(), path.end()};
  // Turns the reverse iterator into an index: in a path of 5 with the compaction at index 3, rend
  // - found is 4, and one less is 3.
  const size_t newest = path.rend() - found - 1;

  // The compaction moves to the front, before the older entries it kept. For the path a, b, K, c
  // with K a compaction that keeps from b on, the result is K, b, c. If the first kept id isn't
  // found before K, only K and what follows remain.
  ContextEntries selected{*found};
  const std::string& first_kept = (*found)->as<CompactionEntry>()->first_kept_entry_id;
  bool kept = false;
  for (const SharedEntry& entry : path.first(newest)) {
    kept = kept || entry->id == first_kept;
    // The compaction holds the system message of its time itself, and was written from earlier ones.
    if (kept && !system_message_of(*entry) && !entry->as<CompactionEntry>()) selected.push_back(entry);
  }
  // Entries after the compaction are taken unfiltered, system messages included.
  selected.insert(selected.end(), path.begin() + newest + 1, path.end());
  return selected;
}

SessionContext build_session_context(std::span<const SharedEntry> path, const ContextOptions& options) {
  const DiagnosticTimer timer;
  SessionContext context;
  // Reads the whole path, not the selection, so a model or level chosen before the compaction
  // still holds.
  read_settings(path, context);
  ContextEntries entries = select_context_entries(path);
  // Each transformer gets what the one before it returned, so their order counts.
  for (const auto& transform : options.transformers) entries = transform(entries);

  // Keeps a reference to entries and pointers into them, so the list must not change from here on.
  const EntryMessages messages(entries, options);
  for (size_t i = 0; i < entries.size(); ++i)
    std::ranges::move(messages.of(i), std::back_inserter(context.messages));
  if (agent_diagnostics_enabled())
    write_diagnostics(
        fmt::format("RNIMBO_CONTEXT_DIAGNOSTICS path_entries={} context_entries={} messages={} build_ns={}",
                    path.size(), entries.size(), context.messages.size(), timer.elapsed_ns()));
  return context;
}

}  // namespace corvid
