/*
 * Turns an error into the text shown for it, its prefix chosen by kind.
 */
#include "agent/error.h"

#include <fmt/core.h>

namespace corvid {

std::string AgentLoopError::text() const {
  if (kind == AgentLoopErrorKind::aborted) return "operation aborted";
  // Indexed by `AgentLoopErrorKind`, so the order must match; `aborted` has returned already.
  static constexpr std::string_view names[] = {"tool error",     "validation error", "",
                                               "provider error", "queue error",      "invalid state"};
  return fmt::format("{}: {}", names[static_cast<size_t>(kind)], message);
}

}  // namespace corvid
