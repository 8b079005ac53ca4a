// Why a run, or one of its tool calls, failed.
#pragma once

#include <cstdint>
#include <string>

namespace corvid {

enum class AgentLoopErrorKind : uint8_t { tool, validation, aborted, provider, queue, invalid_state };

struct AgentLoopError {
  AgentLoopErrorKind kind = AgentLoopErrorKind::tool;
  std::string message;  // says nothing when the kind is `aborted`

  /// As the model and people read it: "tool error: File not found", "operation aborted".
  std::string text() const;

  bool operator==(const AgentLoopError&) const = default;
};

}  // namespace corvid
