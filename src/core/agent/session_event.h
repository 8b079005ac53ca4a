// One thing that happens in an agent session.
#pragma once

#include <memory>
#include <string_view>
#include <variant>

#include "agent/events.h"
#include "base/shared_json.h"

namespace corvid {

/// An event of a run, or one that is JSON from the start. It becomes JSON where someone reads it, so a
/// session that nobody watches pays nothing.
struct SessionEvent : std::variant<AgentEvent, SharedJson> {
  using variant::variant;
  Json to_json() const;

  /// "message_update"; empty for JSON without one.
  std::string_view type() const;
  /// Of the call that an event of a tool is about, or the end of the message with its result.
  std::string_view tool_call_id() const;
};
using SharedSessionEvent = std::shared_ptr<const SessionEvent>;

}  // namespace corvid
