// The messages of a conversation. Copies share their texts, so they are cheap whatever they say.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "ai/content.h"
#include "ai/usage.h"
#include "base/record.h"

namespace corvid {

// A `timestamp` is the wall clock's milliseconds since 1970 when the message was made.

/// One plain text or a list of blocks. The two stay apart, also where they say the same.
struct UserContent : std::variant<SharedText, std::vector<Content>> {
  using variant::variant;
  Json to_json() const;
  static Result<UserContent> from_json(const Json& json);
};

struct UserMessage {
  UserContent content;
  int64_t timestamp = 0;

  static const FieldList fields;
  bool operator==(const UserMessage&) const = default;
};

enum class StopReason : uint8_t {
  pending,  // still arriving
  stop,
  length,    // the output limit was reached
  tool_use,  // the model waits for its tool calls
  error,
  aborted,
  deferred,  // the service delivers the reply later
};
template <>
inline constexpr std::array EnumNames<StopReason>{
    EnumName{StopReason::pending, "pending"},   EnumName{StopReason::stop, "stop"},
    EnumName{StopReason::length, "length"},     EnumName{StopReason::tool_use, "tooluse"},
    EnumName{StopReason::error, "error"},       EnumName{StopReason::aborted, "aborted"},
    EnumName{StopReason::deferred, "deferred"}, EnumName{StopReason::tool_use, "toolUse", /*only_read=*/true},
};

/// Where to ask for a reply that a service delivers later.
struct DeferredHandle {
  std::string provider;
  std::string model_id;
  std::string api;
  std::string id;
  std::optional<int64_t> expires_at;
  std::optional<int64_t> poll_after_ms;
  std::optional<SharedJson> data;  // the provider's own

  static const FieldList fields;
  bool operator==(const DeferredHandle&) const = default;
};

/// One reply of a model, complete or as far as it has arrived.
struct AssistantMessage {
  std::vector<Content> content;
  std::string api;  // the protocol it came by: see Model
  std::string provider;
  std::string model;                          // as asked for
  std::optional<std::string> response_model;  // as the service named it
  std::optional<std::string> response_id;
  Usage usage;
  StopReason stop_reason = StopReason::pending;
  std::optional<DeferredHandle> deferred;  // where to ask for the reply, or where this one was asked for
  std::optional<std::string> error_message;
  std::optional<std::string> raw_stop_reason;  // in the service's own words
  std::optional<bool> end_turn;
  int64_t timestamp = 0;
  /// What a gateway tells of the model's reasoning, which it wants back as it came.
  std::optional<SharedJson> reasoning_details;
  /// After a failure, and not stored: what the service calls it beside its words, fit to stand before them
  /// ("server_error: ", "http error 502: "), and how long it asks to wait.
  std::string error_kind;
  std::chrono::milliseconds asked_wait{0};

  static const FieldList fields;
  bool operator==(const AssistantMessage&) const = default;
};

/// A reply that never came, with the reason in its place.
AssistantMessage new_failed_assistant_message(std::string_view api, std::string_view provider,
                                              std::string_view model, StopReason stop_reason,
                                              std::string_view error, int64_t timestamp);

/// What a tool answered.
struct ToolResultMessage {
  std::string tool_call_id;
  std::string tool_name;
  std::vector<Content> content;
  std::optional<SharedJson> details;  // for people; the model never sees them
  std::optional<Usage> usage;
  std::vector<std::string> added_tool_names;
  bool is_error = false;
  int64_t timestamp = 0;

  static const FieldList fields;
  bool operator==(const ToolResultMessage&) const = default;
};

/// Anything else that belongs in a conversation. It becomes another message before a model reads it.
struct CustomMessage {
  std::string role;
  std::vector<Content> content;
  SharedJson data;
  int64_t timestamp = 0;

  static const FieldList fields;
  bool operator==(const CustomMessage&) const = default;
};

struct AgentMessage : std::variant<UserMessage, AssistantMessage, ToolResultMessage, CustomMessage> {
  using variant::variant;
  static constexpr UnionTags<4> tags{"AgentMessage", "kind", {"user", "assistant", "tool_result", "custom"}};
};

/// How lists of messages hold them: a message never changes once it is part of a conversation.
using SharedMessage = std::shared_ptr<const AgentMessage>;

/// What a person says now. A text alone stays one: some services refuse lists.
SharedMessage new_user_message(std::string_view text, std::vector<ImageContent> images);

}  // namespace corvid
