// What a session is in the middle of, for whoever begins to watch it now.
#pragma once

#include <vector>

#include "core/agent/session_event.h"

namespace corvid {

class OngoingEvents {
 public:
  /// Takes all events of the session in their order.
  void take(const SharedSessionEvent& event);

  /// What has begun and isn't stored yet, as events that tell it anew: the start of the reply with all that
  /// it says so far, running tools with what they show, and how others ended that were asked for together
  /// with them. Also which servers it waits for or lacks.
  std::vector<Json> list() const;

 private:
  SharedSessionEvent reply_;  // the newest of it
  std::vector<SharedSessionEvent> tools_;
  SharedSessionEvent summary_;  // is being written
  SharedSessionEvent servers_;  // holds for all runs of an agent
};

}  // namespace corvid
