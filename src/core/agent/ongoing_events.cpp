#include "core/agent/ongoing_events.h"

#include <algorithm>

namespace corvid {

void OngoingEvents::take(const AgentEvent& event) {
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

std::vector<AgentEvent> OngoingEvents::list() const {
  std::vector<AgentEvent> events;
  if (reply_) events.emplace_back(MessageStartEvent{std::make_shared<const AgentMessage>(*reply_)});
  for (const Tool& tool : tools_) {
    events.emplace_back(tool.start);
    if (tool.newest) events.emplace_back(*tool.newest);
  }
  return events;
}

}  // namespace corvid
