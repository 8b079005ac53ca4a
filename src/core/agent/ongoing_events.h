// What a session is in the middle of, for whoever begins to watch it now.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "agent/events.h"

namespace corvid {

class OngoingEvents {
 public:
  /// Takes all events of the session in their order.
  void take(const AgentEvent& event);

  /// What has begun and not ended, as events that tell it anew: the start of the reply with all that it
  /// says so far, and running tools with what they show.
  std::vector<AgentEvent> list() const;

 private:
  struct Tool {
    ToolStartEvent start;
    std::optional<ToolUpdateEvent> newest;
  };

  std::shared_ptr<const AssistantMessage> reply_;
  std::vector<Tool> tools_;
};

}  // namespace corvid
