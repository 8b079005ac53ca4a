#include "core/agent/ongoing_events.h"

namespace corvid {

void OngoingEvents::take(const SharedSessionEvent& event) {
  const std::string_view type = event->type();
  if (type == "message_start" || type == "message_update") {
    reply_ = event;
  } else if (type == "message_end" || type == "retry_scheduled") {
    reply_ = nullptr;
    // Where its result is stored, whoever reads the conversation finds it.
    std::erase_if(tools_, [&](const SharedSessionEvent& known) {
      return known->tool_call_id() == event->tool_call_id();
    });
  } else if (type.starts_with("tool_execution_")) {
    const bool ends = type == "tool_execution_end";
    std::erase_if(tools_, [&](const SharedSessionEvent& known) {
      return known->tool_call_id() == event->tool_call_id() && (ends || known->type() == type);
    });
    tools_.push_back(event);
  } else if (type == "mcp_servers") {
    servers_ = event;
  } else if (type == "compaction") {
    summary_ = flag_member(event->to_json(), "active").value_or(false) ? event : nullptr;
  } else if (type == "agent_end") {
    reply_ = nullptr;
    tools_.clear();
  } else if (type == "session_shutdown") {
    *this = {};
  }
}

std::vector<Json> OngoingEvents::list() const {
  std::vector<Json> events;
  const Json reply = reply_ ? reply_->to_json() : Json();
  const Json* message = find_member(reply, "message");
  if (message && string_member(*message, "role") == "assistant")
    events.push_back(JsonObject{{"type", "message_start"}, {"message", *message}});
  for (const SharedSessionEvent& event : tools_) events.push_back(event->to_json());
  if (summary_) events.push_back(summary_->to_json());
  if (servers_) events.push_back(servers_->to_json());
  return events;
}

}  // namespace corvid
