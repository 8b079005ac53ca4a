/*
 * Translates between messages in memory and their JSON with a `role`. User, assistant and tool
 * result messages go through their own record forms. Custom messages are put together by hand:
 * their type is the role in memory, but stands under "customType" in the JSON. Shell executions
 * are custom messages too, with the JSON object as their data.
 */
#include "harness/session/engine_message.h"

#include "harness/session/messages.h"

namespace corvid {
namespace {

int64_t timestamp_of(const Json& json) {
  const Json* value = find_member(json, "timestamp");
  // A missing time, or one that isn't an integer, counts as 0.
  return value && value->is_int64() ? value->get_int64() : 0;
}

Result<AgentMessage> read_custom(const Json& json) {
  CustomMessage message{.role = std::string(string_member(json, "customType").value_or("custom")),
                        .timestamp = timestamp_of(json)};
  const Json* content = find_member(json, "content");
  // An array must consist of valid blocks, or the whole message fails. Anything else becomes a
  // single text block: "told" gives the text "told", and a missing content or a number gives an
  // empty text.
  if (content && content->is_array()) {
    auto blocks = from_json<std::vector<Content>>(*content);
    if (!blocks)
      return fail(ErrorKind::invalid, "custom message content is invalid: {}", blocks.error().message);
    message.content = *std::move(blocks);
  } else {
    message.content = {TextContent{string_member(json, "content").value_or("")}};
  }
  if (const Json* details = find_member(json, "details")) message.data = *details;
  return message;
}

// Directly into its record: the same form but for `kind`.
template <class Message>
Result<AgentMessage> read_record(const Json& json) {
  // TRY takes the record out of its Result, so that it can become an AgentMessage.
  return TRY(from_json<Message>(json));
}

}  // namespace

Result<AgentMessage> message_from_engine_json(const Json& json) {
  const auto role = string_member(json, "role");
  if (!role) return fail(ErrorKind::invalid, "message missing role");
  if (role == "user") return read_record<UserMessage>(json);
  if (role == "assistant") return read_record<AssistantMessage>(json);
  if (role == "toolResult") return read_record<ToolResultMessage>(json);
  if (role == "custom") return read_custom(json);
  if (role == custom_role::bash_execution)
    return CustomMessage{.role = std::string(*role), .data = json, .timestamp = timestamp_of(json)};
  return fail(ErrorKind::invalid, "unsupported message role {}", *role);
}

Json message_to_engine_json(const AgentMessage& message) {
  const auto* custom = std::get_if<CustomMessage>(&message);
  if (!custom) return to_json(message);
  // Just these members are written, with null for one that the data lacks; others in the data are
  // left out.
  if (custom->role == custom_role::bash_execution)
    return {{"role", custom->role},
            {"command", member_or_null(custom->data, "command")},
            {"output", member_or_null(custom->data, "output")},
            {"exitCode", member_or_null(custom->data, "exitCode")},
            {"timestamp", custom->timestamp}};
  // Text and images are the blocks that a custom message has in this form. Others are dropped.
  JsonArray content;
  for (const Content& block : custom->content)
    if (std::holds_alternative<TextContent>(block) || std::holds_alternative<ImageContent>(block))
      content.push_back(to_json(block));
  return {{"role", "custom"}, {"customType", custom->role}, {"content", std::move(content)},
          {"display", true},  {"details", *custom->data},   {"timestamp", custom->timestamp}};
}

}  // namespace corvid
