/*
 * Gives an event its public name, looked up by the position of the alternative that it holds.
 */
#include "agent/events.h"

namespace corvid {

std::string_view AgentEvent::type() const {
  // Must keep the order of the alternatives in `AgentEvent`: `ToolEndEvent` has index 10 and gets
  // the eleventh name. The size follows the variant, so a surplus name doesn't compile, but a
  // forgotten one does and leaves the last entry empty.
  static constexpr std::array<std::string_view, std::variant_size_v<variant>> names{"agent_start",
                                                                                    "agent_end",
                                                                                    "retry_scheduled",
                                                                                    "turn_start",
                                                                                    "turn_end",
                                                                                    "message_start",
                                                                                    "message_update",
                                                                                    "message_end",
                                                                                    "tool_execution_start",
                                                                                    "tool_execution_update",
                                                                                    "tool_execution_end"};
  return names[index()];
}

}  // namespace corvid
