#include "core/agent/ongoing_events.h"

#include <algorithm>

namespace corvid {

void OngoingEvents::take(const Event& event) {
  if (const auto* own = std::get_if<AgentEvent>(&event))
    take_own(*own);
  else
    take_json(std::get<SharedJson>(event));
}

void OngoingEvents::take_own(const AgentEvent& event) {
  const auto is_of = [](const auto& step) {
    return [&](const Tool& tool) { return tool.start.tool_call_id == step.tool_call_id; };
  };
  if (const auto* update = std::get_if<MessageUpdateEvent>(&event)) {
    reply_ = update->event.message;
  } else if (const auto* start = std::get_if<MessageStartEvent>(&event)) {
    if (const auto* reply = std::get_if<AssistantMessage>(start->message.get()))
      reply_ = std::shared_ptr<const AssistantMessage>(start->message, reply);
  } else if (std::holds_alternative<MessageEndEvent>(event) ||
             std::holds_alternative<RetryScheduledEvent>(event)) {
    reply_ = nullptr;
  } else if (const auto* call = std::get_if<ToolStartEvent>(&event)) {
    tools_.push_back({*call, {}});
  } else if (const auto* update = std::get_if<ToolUpdateEvent>(&event)) {
    const auto tool = std::ranges::find_if(tools_, is_of(*update));
    if (tool != tools_.end()) tool->newest = *update;
  } else if (const auto* end = std::get_if<ToolEndEvent>(&event)) {
    std::erase_if(tools_, is_of(*end));
  } else if (std::holds_alternative<AgentEndEvent>(event)) {
    *this = {};
  }
}

void OngoingEvents::take_json(const SharedJson& event) {
  const std::string_view type = string_member(event, "type").value_or("");
  const std::string call(string_member(event, "toolCallId").value_or(""));
  const Json* message = find_member(event, "message");
  const bool is_reply = message && string_member(*message, "role") == "assistant";
  if (type == "message_update" || type == "message_start") {
    if (is_reply) reply_event_ = event;
  } else if (type == "message_end" || type == "retry_scheduled") {
    reply_event_ = {};
  } else if (type == "tool_execution_start") {
    tool_events_[call] = {event};
  } else if (type == "tool_execution_update") {
    if (const auto tool = tool_events_.find(call); tool != tool_events_.end())
      tool->second = {tool->second.front(), event};
  } else if (type == "tool_execution_end") {
    tool_events_.erase(call);
  } else if (type == "agent_end" || type == "session_shutdown") {
    *this = {};
  }
}

std::vector<OngoingEvents::Event> OngoingEvents::list() const {
  std::vector<Event> events;
  if (reply_) events.emplace_back(MessageStartEvent{std::make_shared<const AgentMessage>(*reply_)});
  for (const Tool& tool : tools_) {
    events.emplace_back(tool.start);
    if (tool.newest) events.emplace_back(*tool.newest);
  }
  if (const Json* message = find_member(reply_event_, "message"))
    events.emplace_back(SharedJson(Json{{"type", "message_start"}, {"message", *message}}));
  for (const auto& [call, told] : tool_events_) events.insert(events.end(), told.begin(), told.end());
  return events;
}

}  // namespace corvid
