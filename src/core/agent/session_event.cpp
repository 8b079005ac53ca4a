#include "core/agent/session_event.h"

#include "harness/session/engine_message.h"

namespace corvid {
namespace {

Json message_json(const SharedMessage& message) {
  return message ? message_to_engine_json(*message) : Json(nullptr);
}

Json messages_json(const std::vector<SharedMessage>& messages) {
  JsonArray list;
  for (const SharedMessage& message : messages) list.push_back(message_json(message));
  return list;
}

Json result_json(const AgentToolResult& result) {
  JsonArray content;
  for (const Content& block : result.content) {
    const auto* text = std::get_if<TextContent>(&block);
    content.push_back(text ? Json{{"type", "text"}, {"text", text->text.view()}} : to_json(block));
  }
  return {{"content", std::move(content)},
          {"details", *result.details},
          {"usage", result.usage ? to_json(*result.usage) : Json(nullptr)},
          {"terminate", result.terminate}};
}

std::string_view stop_reason_text(StopReason reason) {
  if (reason == StopReason::tool_use) return "toolUse";
  return reason == StopReason::length || reason == StopReason::deferred ? enum_text(reason) : "stop";
}

// One step of a reply, which stands beside the reply as it is after it.
Json step_json(const AssistantMessageEvent& event) {
  using enum AssistantEventKind;
  JsonObject json{{"type", enum_text(event.kind)}};
  const Json message = event.terminal() || event.kind == start
                           ? (event.message ? to_json(*event.message) : Json(nullptr))
                           : Json(nullptr);
  switch (event.kind) {
    case start:
      json["partial"] = message;
      return json;
    case done:
      json["reason"] = stop_reason_text(event.message ? event.message->stop_reason : StopReason::stop);
      json["message"] = message;
      return json;
    case error:
      json["reason"] =
          event.message && event.message->stop_reason == StopReason::aborted ? "aborted" : "error";
      json["error"] = message;
      return json;
    case toolcall_end:
      json["contentIndex"] = event.content_index;
      json["toolCall"] = event.tool_call ? to_json(*event.tool_call) : Json(nullptr);
      return json;
    case text_delta:
    case thinking_delta:
    case toolcall_delta:
      json["contentIndex"] = event.content_index;
      json["delta"] = event.text.view();
      return json;
    case text_end:
    case thinking_end:
      json["contentIndex"] = event.content_index;
      json["content"] = event.text.view();
      return json;
    default:
      json["contentIndex"] = event.content_index;
      return json;
  }
}

// Adds an event's own members.
struct MemberWriter {
  JsonObject& json;

  void operator()(const AgentStartEvent&) {}
  void operator()(const TurnStartEvent&) {}
  void operator()(const AgentEndEvent& event) { json["messages"] = messages_json(event.messages); }
  void operator()(const RetryScheduledEvent& event) {
    json["attempt"] = event.attempt;
    json["maxRetries"] = event.max_retries;
    json["delayMs"] = static_cast<uint64_t>(event.delay.count());
    json["errorMessage"] = event.error_message;
  }
  void operator()(const TurnEndEvent& event) {
    json["message"] = message_json(event.message);
    json["toolResults"] = messages_json(event.tool_results);
  }
  void operator()(const MessageStartEvent& event) { json["message"] = message_json(event.message); }
  void operator()(const MessageEndEvent& event) { json["message"] = message_json(event.message); }
  void operator()(const MessageUpdateEvent& event) {
    json["message"] = event.event.message ? to_json(*event.event.message) : Json(nullptr);
    json["assistantMessageEvent"] = step_json(event.event);
  }
  void operator()(const ToolStartEvent& event) {
    begin_tool(event.tool_call_id, event.tool_name);
    json["args"] = to_json(event.arguments);
  }
  void operator()(const ToolUpdateEvent& event) {
    begin_tool(event.tool_call_id, event.tool_name);
    json["args"] = to_json(event.arguments);
    json["partialResult"] = result_json(event.partial_result);
  }
  void operator()(const ToolEndEvent& event) {
    begin_tool(event.tool_call_id, event.tool_name);
    json["result"] = result_json(event.result);
    json["isError"] = event.is_error;
  }

 private:
  void begin_tool(const std::string& id, const std::string& name) {
    json["toolCallId"] = id;
    json["toolName"] = name;
  }
};

}  // namespace

Json SessionEvent::to_json() const {
  if (const auto* json = std::get_if<SharedJson>(this)) return **json;
  const auto& event = std::get<AgentEvent>(*this);
  JsonObject json{{"type", event.type()}};
  std::visit(MemberWriter{json}, event);
  return json;
}

std::string_view SessionEvent::type() const {
  if (const auto* json = std::get_if<SharedJson>(this)) return string_member(**json, "type").value_or("");
  return std::get<AgentEvent>(*this).type();
}

std::string_view SessionEvent::tool_call_id() const {
  if (const auto* json = std::get_if<SharedJson>(this)) {
    const Json* message = find_member(**json, "message");
    return string_member(message ? *message : **json, "toolCallId").value_or("");
  }
  return std::visit(
      [](const auto& event) -> std::string_view {
        if constexpr (requires { event.tool_call_id; }) return event.tool_call_id;
        if constexpr (std::is_same_v<decltype(event), const MessageEndEvent&>)
          if (const auto* result = std::get_if<ToolResultMessage>(event.message.get()))
            return result->tool_call_id;
        return {};
      },
      static_cast<const AgentEvent::variant&>(std::get<AgentEvent>(*this)));
}

}  // namespace corvid
