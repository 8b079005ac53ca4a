/*
 * Turns a session's messages into what a model service is sent. Custom messages are built here
 * with their data as JSON, and the functions ending in `_data_of` read it back by role.
 * repair_orphaned_tool_calls() first makes sure that each reply is followed by the results of its
 * calls, then rewrites custom messages as user messages or drops them.
 */
#include "harness/session/messages.h"

#include "base/log.h"
#include "base/text.h"

namespace corvid {

constexpr Field branch_summary_data_fields[]{
    field<&BranchSummaryData::summary>("summary"),
    field<&BranchSummaryData::from_id>("fromId"),
};
constexpr FieldList BranchSummaryData::fields = branch_summary_data_fields;
constexpr Field compaction_summary_data_fields[]{
    field<&CompactionSummaryData::summary>("summary"),
    field<&CompactionSummaryData::tokens_before>("tokensBefore"),
};
constexpr FieldList CompactionSummaryData::fields = compaction_summary_data_fields;
constexpr Field bash_execution_data_fields[]{
    field<&BashExecutionData::command>("command"),
    field<&BashExecutionData::output>("output"),
    field<&BashExecutionData::exit_code>("exitCode"),
    field<&BashExecutionData::cancelled>("cancelled", Presence::defaulted),
    field<&BashExecutionData::truncated>("truncated", Presence::defaulted),
    field<&BashExecutionData::full_output_path>("fullOutputPath"),
    field<&BashExecutionData::exclude_from_context>("excludeFromContext"),
};
constexpr FieldList BashExecutionData::fields = bash_execution_data_fields;

namespace {

constexpr const char* log_target = "corvid_harness::messages";

constexpr std::string_view interrupted_call =
    "Tool call was interrupted before its result was persisted. The tool was not re-executed during session "
    "recovery.";

// The role decides before the data is parsed, because the data of one kind could pass for another:
// both summaries have a "summary". Data that doesn't fit gives nothing, like a wrong role.
template <class Data>
std::optional<Data> data_of(const CustomMessage& message, std::string_view role) {
  if (message.role != role) return std::nullopt;
  auto data = from_json<Data>(message.data);
  return data ? std::optional(*std::move(data)) : std::nullopt;
}

// For `ls` without output and with exit code 2 this gives "Ran `ls`", "(no output)" and, after an
// empty line, "Command exited with code 2". A cancelled command is reported as such, without its
// code.
std::string bash_execution_text(const BashExecutionData& data) {
  std::string text = fmt::format("Ran `{}`\n", data.command);
  text += data.output.empty() ? "(no output)" : fmt::format("```\n{}\n```", data.output.view());
  if (data.cancelled)
    text += "\n\n(command cancelled)";
  else if (data.exit_code.value_or(0) != 0)
    text += fmt::format("\n\nCommand exited with code {}", *data.exit_code);
  // The note needs both the flag and a path, as it would have nothing to point to otherwise.
  if (data.truncated && data.full_output_path)
    text += fmt::format("\n\n[Output truncated. Full output: {}]", *data.full_output_path);
  return text;
}

// What a user would have said in its place; nothing for what no model should read.
std::optional<UserContent> provider_content_of(const CustomMessage& message) {
  // These two roles pass on their content as it stands. The text of the others is made from their
  // data below.
  if (message.role == custom_role::notice || message.role == custom_role::subagent_notification) {
    // Services refuse a message without any part, and every later request with it.
    if (message.content.empty()) return std::nullopt;
    return UserContent(message.content);
  }
  if (const auto data = compaction_summary_data_of(message))
    return SharedText(
        fmt::format("The conversation history before this point was compacted into the following "
                    "summary:\n\n<summary>\n{}\n</summary>",
                    data->summary.view()));
  if (const auto data = branch_summary_data_of(message))
    return SharedText(
        fmt::format("The following is a summary of a branch that this conversation came back "
                    "from:\n\n<summary>\n{}</summary>",
                    data->summary.view()));
  // A missing flag counts as false, so a command is shown unless it was excluded expressly.
  if (const auto data = bash_execution_data_of(message); data && !data->exclude_from_context.value_or(false))
    return SharedText(bash_execution_text(*data));
  return std::nullopt;
}

// The views point into the ToolCall of a message, so the list of messages must outlive them.
struct PendingCall {
  std::string_view id;
  std::string_view name;
};

std::vector<PendingCall> calls_of(const AssistantMessage& message) {
  std::vector<PendingCall> calls;
  for (const Content& block : message.content)
    if (const auto* call = std::get_if<ToolCall>(&block)) calls.push_back({call->id, call->name});
  return calls;
}

// Takes the call that a result answers off the list. False when there is none.
bool answer_call(std::vector<PendingCall>& calls, const ToolResultMessage& result) {
  // Only the first call with that id is taken off. A second result for it finds nothing and
  // thereby shows itself as a duplicate.
  const auto call = std::ranges::find(calls, std::string_view(result.tool_call_id), &PendingCall::id);
  if (call == calls.end()) return false;
  calls.erase(call);
  return true;
}

// Results may come in any order among themselves, but nothing else may stand between a reply and
// the last of them. A result without an open call, or a call still open at the end, fails too.
bool is_in_order(const std::vector<SharedMessage>& messages) {
  std::vector<PendingCall> pending;
  for (const SharedMessage& message : messages) {
    if (const auto* result = std::get_if<ToolResultMessage>(message.get())) {
      if (!answer_call(pending, *result)) return false;
    } else if (!pending.empty()) {
      return false;
    } else if (const auto* reply = std::get_if<AssistantMessage>(message.get())) {
      pending = calls_of(*reply);
    }
  }
  return pending.empty();
}

// Stands in for a result that never came. It is marked as an error, so that the call doesn't pass
// for a successful one, and bears the time of the reply.
SharedMessage interrupted_result(const PendingCall& call, int64_t timestamp) {
  return std::make_shared<const AgentMessage>(ToolResultMessage{.tool_call_id = std::string(call.id),
                                                                .tool_name = std::string(call.name),
                                                                .content = {TextContent{interrupted_call}},
                                                                .is_error = true,
                                                                .timestamp = timestamp});
}

// After each reply stand the results of its calls, then what came in between.
std::vector<SharedMessage> put_in_order(const std::vector<SharedMessage>& messages) {
  // Take a reply with calls 1 and 2, then a user's message, then result 2. The reply and result 2
  // go straight to `ordered`, the message waits in `held_back`, and end_turn() adds a made-up
  // result 1 before it.
  std::vector<SharedMessage> ordered, held_back;
  std::vector<std::string> repaired;
  std::vector<PendingCall> pending;
  // Null until the first reply. end_turn() uses it only for pending calls, and those come from a
  // reply.
  const AssistantMessage* reply = nullptr;
  const auto end_turn = [&] {
    for (const PendingCall& call : pending) {
      ordered.push_back(interrupted_result(call, reply->timestamp));
      repaired.emplace_back(call.id);
    }
    pending.clear();
    ordered.insert(ordered.end(), held_back.begin(), held_back.end());
    held_back.clear();
  };
  for (const SharedMessage& message : messages) {
    if (const auto* next_reply = std::get_if<AssistantMessage>(message.get())) {
      // Closes the turn before `reply` and `pending` are replaced, as the results still missing
      // belong to the old reply.
      end_turn();
      reply = next_reply;
      pending = calls_of(*reply);
      ordered.push_back(message);
    } else if (const auto* result = std::get_if<ToolResultMessage>(message.get())) {
      if (answer_call(pending, *result))
        ordered.push_back(message);
      else
        log_warn(log_target,
                 reply ? "omitting an unmatched or duplicate tool result from provider context"
                       : "omitting an orphaned tool result from provider context",
                 {{"call_id", result->tool_call_id}});
    } else {
      held_back.push_back(message);
    }
  }
  // No further reply comes to close the last turn; without this its open calls and held back
  // messages would be lost.
  end_turn();
  if (!repaired.empty())
    log_warn(log_target, "repaired orphaned tool calls while building provider context",
             {{"repaired", repaired.size()}, {"call_ids", join(repaired, ", ")}});
  return ordered;
}

}  // namespace

// Plain text becomes a single text block, while blocks are taken over as they are. Type, display
// flag and details go into `data`, which isn't read when a notice is turned into a user message.
CustomMessage build_custom_message(std::string_view custom_type, const UserContent& content, bool display,
                                   const std::optional<SharedJson>& details, int64_t timestamp) {
  const auto* text = std::get_if<SharedText>(&content);
  JsonObject data{{"customType", custom_type}, {"display", display}};
  if (details) data["details"] = **details;
  return {
      .role = std::string(custom_role::notice),
      .content = text ? std::vector<Content>{TextContent{*text}} : std::get<std::vector<Content>>(content),
      .data = Json(std::move(data)),
      .timestamp = timestamp};
}

CustomMessage build_branch_summary_message(const BranchSummaryData& data, int64_t timestamp) {
  return {.role = std::string(custom_role::branch_summary), .data = to_json(data), .timestamp = timestamp};
}

CustomMessage build_compaction_summary_message(const CompactionSummaryData& data, int64_t timestamp) {
  return {
      .role = std::string(custom_role::compaction_summary), .data = to_json(data), .timestamp = timestamp};
}

std::optional<BranchSummaryData> branch_summary_data_of(const CustomMessage& message) {
  return data_of<BranchSummaryData>(message, custom_role::branch_summary);
}
std::optional<CompactionSummaryData> compaction_summary_data_of(const CustomMessage& message) {
  return data_of<CompactionSummaryData>(message, custom_role::compaction_summary);
}
std::optional<BashExecutionData> bash_execution_data_of(const CustomMessage& message) {
  return data_of<BashExecutionData>(message, custom_role::bash_execution);
}

std::vector<SharedMessage> repair_orphaned_tool_calls(std::vector<SharedMessage> messages) {
  // The order is checked while custom messages are still in the list. Even one that will be
  // dropped below counts as standing between a call and its result.
  if (!is_in_order(messages)) messages = put_in_order(messages);
  // Kept messages move up within the same vector. `kept` never gets ahead of the message being
  // read, so nothing is overwritten before its turn.
  auto kept = messages.begin();
  for (SharedMessage& message : messages) {
    if (const auto* custom = std::get_if<CustomMessage>(message.get())) {
      auto content = provider_content_of(*custom);
      if (!content) continue;
      // Makes a new message and changes only this list's pointer, since the old one is const and
      // may be shared. Its timestamp is read before the pointer is replaced.
      message = std::make_shared<const AgentMessage>(UserMessage{*std::move(content), custom->timestamp});
    }
    *kept++ = std::move(message);
  }
  messages.erase(kept, messages.end());
  return messages;
}

}  // namespace corvid
