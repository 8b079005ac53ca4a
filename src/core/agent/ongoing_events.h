// What a session is in the middle of, for whoever begins to watch it now.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "agent/events.h"
#include "base/shared_json.h"

namespace corvid {

class OngoingEvents {
 public:
  using Event = std::variant<AgentEvent, SharedJson>;

  /// Takes all events of the session in their order.
  void take(const Event& event);

  /// What has begun and not ended, as events that tell it anew: the start of the reply with all that it
  /// says so far, and running tools with what they show.
  std::vector<Event> list() const;

 private:
  void take_own(const AgentEvent& event);
  void take_json(const SharedJson& event);

  struct Tool {
    ToolStartEvent start;
    std::optional<ToolUpdateEvent> newest;
  };

  std::shared_ptr<const AssistantMessage> reply_;
  std::vector<Tool> tools_;
  // The same of an agent that tells all in JSON.
  SharedJson reply_event_;
  std::map<std::string, std::vector<SharedJson>> tool_events_;  // by the calls' ids
};

}  // namespace corvid
