#include "core/agent/events.h"

#include "harness/session/engine_message.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;

constexpr auto longest_wait = 50ms;
constexpr size_t small_reply = 4096;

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

bool is_piece(const AssistantMessageEvent& event) {
  using enum AssistantEventKind;
  return event.kind == text_delta || event.kind == thinking_delta || event.kind == toolcall_delta;
}

bool is_long(const AssistantMessage& message) {
  size_t size = 0;
  for (const Content& block : message.content) {
    if (const auto* text = std::get_if<TextContent>(&block)) size += text->text.size();
    if (const auto* thinking = std::get_if<ThinkingContent>(&block)) size += thinking->thinking.size();
    if (const auto* call = std::get_if<ToolCall>(&block)) size += call->arguments.estimate_bytes();
  }
  return size >= small_reply;
}

}  // namespace

Json SessionEvent::to_json() const {
  if (const auto* json = std::get_if<SharedJson>(this)) return **json;
  const auto& event = std::get<AgentEvent>(*this);
  JsonObject json{{"type", event.type()}};
  std::visit(MemberWriter{json}, event);
  return json;
}

void SessionEvents::publish(SessionEvent event) {
  const std::lock_guard lock(mutex_);
  auto* agent_event = std::get_if<AgentEvent>(&event);
  auto* update = agent_event ? std::get_if<MessageUpdateEvent>(agent_event) : nullptr;
  if (update && is_piece(update->event) && update->event.message && is_long(*update->event.message))
    return hold_back(std::move(*update));
  send_waiting();
  send(std::move(event));
}

SessionEvents::Subscription SessionEvents::subscribe() {
  const std::lock_guard lock(mutex_);
  return {channel_.subscribe(), ongoing_};
}

void SessionEvents::begin_backend(size_t room) {
  const std::lock_guard lock(mutex_);
  channel_.set_capacity(room);
  send_waiting();
  ongoing_ = {};
  if (std::exchange(had_backend_, true)) send(SharedJson(Json{{"type", "resync"}, {"reason", "lagged"}}));
}

void SessionEvents::hold_back(MessageUpdateEvent update) {
  if (waiting_ && waiting_->event.kind == update.event.kind &&
      waiting_->event.content_index == update.event.content_index) {
    waiting_->event.text += update.event.text;
    waiting_->event.message = std::move(update.event.message);
    return;
  }
  send_waiting();
  // What waits now may be another piece than the one that this was started for. It then leaves early.
  if (!std::exchange(leaves_soon_, true))
    tasks_.start("held event", [this] {
      tasks_.token().sleep_for(longest_wait);
      const std::lock_guard lock(mutex_);
      leaves_soon_ = false;
      send_waiting();
    });
  waiting_ = std::move(update);
}

void SessionEvents::send(SessionEvent event) {
  ongoing_.take(event);
  channel_.send(std::make_shared<const SessionEvent>(std::move(event)));
}

void SessionEvents::send_waiting() {
  if (!waiting_) return;
  send(AgentEvent(*std::exchange(waiting_, std::nullopt)));
}

}  // namespace corvid
