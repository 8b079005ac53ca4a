// Commands that read and change the conversation as a whole.
#include "core/agent/commands.h"
#include "core/agent/fork.h"
#include "harness/session/file.h"

namespace corvid {
// The total adds user messages, assistant messages and tool results, but not tool calls: 3, 4 and
// 5 of them give 12, however many calls there were.
Result<Json> get_session_stats(NativeBackend& backend, const Json& /*command*/) {
  const SessionStats stats = TRY(backend.stats());
  return JsonObject{{"sessionFile", backend.place().file},
                    {"sessionId", backend.place().id},
                    {"userMessages", stats.user_messages},
                    {"assistantMessages", stats.assistant_messages},
                    {"toolCalls", stats.tool_calls},
                    {"toolResults", stats.tool_results},
                    {"totalMessages", stats.user_messages + stats.assistant_messages + stats.tool_results},
                    {"tokens", stats.reported_tokens},
                    {"cost", stats.cost},
                    {"totalActiveMs", 0}};
}

// Takes the first assistant message in the order in which list_entries gives them, so it relies on
// the newest coming first. A conversation without any reply is no error: its text is null.
Result<Json> get_last_assistant_text(NativeBackend& backend, const Json& /*command*/) {
  const auto entries = TRY(backend.harness().session().list_entries({.type = EntryType::message}));
  for (const SharedEntry& entry : entries)
    if (const auto* reply = entry->message<AssistantMessage>())
      return JsonObject{{"text", join_text_parts(reply->content, "")}};
  return JsonObject{{"text", nullptr}};
}

Result<Json> compact_session(NativeBackend& backend, const Json& /*command*/) {
  const CompactionOutcome compaction = TRY(backend.harness().compact());
  // Compacting can fail in two ways: the call itself fails, which TRY passes on, or it returns an
  // outcome that carries an error. Without this check the second kind would be answered as ok.
  if (compaction.error) return fail("{}", compaction.error->message);
  return JsonObject{{"ok", true}};
}

Result<Json> set_auto_compaction(NativeBackend& backend, const Json& command) {
  const Json* enabled = find_member(command, "enabled");
  // Only a JSON false turns it off. A command without `enabled`, or with null there, turns it on,
  // and the answer tells which of the two was taken.
  const bool value = !enabled || *enabled != Json(false);
  TRY(backend.harness().set_auto_compaction(value));
  return JsonObject{{"enabled", value}};
}

Result<Json> navigate_tree(NativeBackend& backend, const Json& command) {
  const auto target = string_member(command, "targetId");
  if (!target) return fail("targetId is required");
  TRY(backend.harness().navigate_tree(std::string(*target)));
  return JsonObject{{"cancelled", false}};
}

// Leaves the session of this backend as it is and writes a copy, which is why its rows in the
// table do not count as writing to the conversation. "clone" comes here as well, and both heed an
// `entryId`.
Result<Json> fork_session(NativeBackend& backend, const Json& command) {
  // Without an entry, what the conversation is now: it may have gone back since its last one.
  const auto wanted = string_member(command, "entryId");
  const auto leaf =
      wanted ? std::optional(std::string(*wanted)) : TRY(backend.harness().session().lane_leaf());
  // What comes back is the file of the copy. The id of the new session is then read from that
  // file's header, so a header that cannot be read fails the command although the copy exists.
  const std::string copy =
      TRY(fork_session_at_entry(backend.paths().sessions_dir, backend.place().file, leaf));
  return JsonObject{{"cancelled", false}, {"newSessionId", TRY(read_session_header(copy)).id}};
}

Result<Json> set_session_name(NativeBackend& backend, const Json& command) {
  // A command without a name sets the empty name, and the empty name is also what gets published
  // and answered.
  const std::string name = text_member(command, "name").value_or("");
  TRY(backend.harness().session().set_session_name(name));
  // Comes after the name is stored: when storing fails, TRY has returned and nobody hears of a
  // name that the session does not have.
  backend.publish({{"type", "session_info_changed"}, {"name", name}});
  return JsonObject{{"name", name}};
}

}  // namespace corvid
