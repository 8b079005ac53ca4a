// Commands that read and change the conversation as a whole.
#include "core/agent/commands.h"
#include "harness/session/durable_store.h"

namespace corvid {
namespace {

struct Totals {
  int64_t tokens = 0;
  double cost = 0;

  void add(const Usage& usage) {
    tokens += usage.total_tokens;
    cost += usage.cost.total;
  }
  void add(const std::optional<Usage>& usage) {
    if (usage) add(*usage);
  }
};

Totals sum_usage(const std::vector<SharedEntry>& entries) {
  Totals totals;
  for (const SharedEntry& entry : entries) {
    if (const auto* reply = entry->message<AssistantMessage>()) totals.add(reply->usage);
    if (const auto* result = entry->message<ToolResultMessage>()) totals.add(result->usage);
    if (const auto* compaction = entry->as<CompactionEntry>()) totals.add(compaction->usage);
    if (const auto* summary = entry->as<BranchSummaryEntry>()) totals.add(summary->usage);
    const auto* raw = entry->as<RawEntry>();
    const Json* usage = raw && raw->type() == "usage" ? find_member(raw->value, "usage") : nullptr;
    if (usage)
      if (const auto read = from_json<Usage>(*usage)) totals.add(*read);
  }
  return totals;
}

}  // namespace

Result<Json> get_session_stats(NativeBackend& backend, const Json& /*command*/) {
  const std::vector<SharedEntry> entries = TRY(backend.harness().session().list_entries());
  size_t questions = 0, replies = 0, calls = 0, results = 0;
  for (const SharedEntry& entry : entries) {
    questions += entry->message<UserMessage>() != nullptr;
    results += entry->message<ToolResultMessage>() != nullptr;
    if (const auto* reply = entry->message<AssistantMessage>()) {
      ++replies;
      calls += collect_tool_calls(reply->content).size();
    }
  }
  const Totals totals = sum_usage(entries);
  return JsonObject{{"sessionFile", backend.place().file},
                    {"sessionId", backend.place().id},
                    {"userMessages", questions},
                    {"assistantMessages", replies},
                    {"toolCalls", calls},
                    {"toolResults", results},
                    {"totalMessages", questions + replies + results},
                    {"tokens", totals.tokens},
                    {"cost", totals.cost},
                    {"totalActiveMs", 0}};
}

Result<Json> get_last_assistant_text(NativeBackend& backend, const Json& /*command*/) {
  const auto entries = TRY(backend.harness().session().list_entries({.type = EntryType::message}));
  for (const SharedEntry& entry : entries)
    if (const auto* reply = entry->message<AssistantMessage>())
      return JsonObject{{"text", join_text_parts(reply->content, "")}};
  return JsonObject{{"text", nullptr}};
}

Result<Json> compact_session(NativeBackend& backend, const Json& /*command*/) {
  const CompactionOutcome compaction = TRY(backend.harness().compact());
  if (compaction.error) return fail("{}", compaction.error->message);
  return JsonObject{{"ok", true}};
}

Result<Json> set_auto_compaction(NativeBackend& backend, const Json& command) {
  const Json* enabled = find_member(command, "enabled");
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

Result<Json> fork_session(NativeBackend& backend, const Json& /*command*/) {
  const SessionHandle copy = TRY(
      fork_durable_session_store(backend.paths().sessions_dir, backend.place().file, backend.place().cwd));
  return JsonObject{{"cancelled", false}, {"newSessionId", copy->session_id()}};
}

Result<Json> set_session_name(NativeBackend& backend, const Json& command) {
  const std::string name = text_member(command, "name");
  TRY(backend.harness().session().set_session_name(name));
  backend.publish({{"type", "session_info_changed"}, {"name", name}});
  return JsonObject{{"name", name}};
}

}  // namespace corvid
