/*
 * Ties the message structs to their JSON form and builds two kinds of message. Each struct has a
 * constexpr table of keys and members that becomes its static `fields`; the entries' order is the
 * order in which keys are written. UserContent has no tag to tell its two forms apart, so it
 * converts itself by looking at the JSON's type.
 */
#include "ai/message.h"

#include <algorithm>

#include "base/time.h"

namespace corvid {

// The struct has no member for the role. The constant is written each time, and reading another
// role is an error.
constexpr Field user_message_fields[]{
    constant_field("role", "user"),
    field<&UserMessage::content>("content"),
    field<&UserMessage::timestamp>("timestamp"),
};
// Constant initialization: the table is ready before any code runs that sets up other statics.
constexpr FieldList UserMessage::fields = user_message_fields;

constexpr Field deferred_handle_fields[]{
    field<&DeferredHandle::provider>("provider"),
    field<&DeferredHandle::model_id>("modelId"),
    field<&DeferredHandle::api>("api"),
    field<&DeferredHandle::id>("id"),
    field<&DeferredHandle::expires_at>("expiresAt"),
    field<&DeferredHandle::poll_after_ms>("pollAfterMs"),
    field<&DeferredHandle::data>("data"),
};
constexpr FieldList DeferredHandle::fields = deferred_handle_fields;

// `error_kind` and `asked_wait` are left out on purpose, as they aren't stored. A message that had
// them set no longer equals its copy read back from JSON.
constexpr Field assistant_message_fields[]{
    constant_field("role", "assistant"),
    field<&AssistantMessage::content>("content"),
    field<&AssistantMessage::api>("api"),
    field<&AssistantMessage::provider>("provider"),
    field<&AssistantMessage::model>("model"),
    field<&AssistantMessage::response_model>("responseModel"),
    field<&AssistantMessage::response_id>("responseId"),
    field<&AssistantMessage::usage>("usage"),
    field<&AssistantMessage::stop_reason>("stopReason"),
    field<&AssistantMessage::deferred>("deferred"),
    field<&AssistantMessage::error_message>("errorMessage"),
    field<&AssistantMessage::raw_stop_reason>("rawStopReason"),
    field<&AssistantMessage::end_turn>("endTurn"),
    field<&AssistantMessage::timestamp>("timestamp"),
    field<&AssistantMessage::reasoning_details>("reasoningDetails"),
};
constexpr FieldList AssistantMessage::fields = assistant_message_fields;

// An empty `addedToolNames` is left out, while an empty `content` is still written as [].
constexpr Field tool_result_message_fields[]{
    constant_field("role", "toolResult"),
    field<&ToolResultMessage::tool_call_id>("toolCallId"),
    field<&ToolResultMessage::tool_name>("toolName"),
    field<&ToolResultMessage::content>("content"),
    field<&ToolResultMessage::details>("details"),
    field<&ToolResultMessage::usage>("usage"),
    field<&ToolResultMessage::added_tool_names>("addedToolNames", Presence::skip_if_empty),
    field<&ToolResultMessage::is_error>("isError"),
    field<&ToolResultMessage::timestamp>("timestamp"),
};
constexpr FieldList ToolResultMessage::fields = tool_result_message_fields;

// Here the role is an ordinary member, so any text passes.
constexpr Field custom_message_fields[]{
    field<&CustomMessage::role>("role"),
    field<&CustomMessage::content>("content"),
    field<&CustomMessage::data>("data"),
    field<&CustomMessage::timestamp>("timestamp"),
};
constexpr FieldList CustomMessage::fields = custom_message_fields;

// The qualified name is needed: a plain `to_json` would find this member function instead.
Json UserContent::to_json() const {
  return std::visit([](const auto& content) { return corvid::to_json(content); }, *this);
}

// A string, even an empty one, becomes the text form; anything else must read as a list of blocks.
Result<UserContent> UserContent::from_json(const Json& json) {
  if (json.is_string()) return UserContent(SharedText(std::string_view(json.get_string())));
  auto blocks = corvid::from_json<std::vector<Content>>(json);
  // The error of the block that failed is dropped for this general one.
  if (!blocks) return fail(ErrorKind::invalid, "data did not match any variant of untagged enum UserContent");
  return UserContent(*std::move(blocks));
}

SharedMessage new_user_message(std::string_view text, std::vector<ImageContent> images) {
  UserMessage message{.content = SharedText(text), .timestamp = now_ms()};
  if (!images.empty()) {
    // The text comes first, even when empty: "hi" with two images gives three blocks.
    std::vector<Content> content{TextContent{.text = text}};
    std::ranges::move(images, std::back_inserter(content));
    message.content = std::move(content);
  }
  return std::make_shared<const AgentMessage>(std::move(message));
}

// Content stays empty and usage at its defaults. The stop reason is taken as given, and the time
// comes from the caller, not from the clock.
AssistantMessage new_failed_assistant_message(std::string_view api, std::string_view provider,
                                              std::string_view model, StopReason stop_reason,
                                              std::string_view error, int64_t timestamp) {
  return {
      .api = std::string(api),
      .provider = std::string(provider),
      .model = std::string(model),
      .stop_reason = stop_reason,
      .error_message = std::string(error),
      .timestamp = timestamp,
  };
}

}  // namespace corvid
