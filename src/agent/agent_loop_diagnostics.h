// Where the time of one reply went. Says so at its end, when the diagnostics are on.
#pragma once

#include <cstdint>
#include <optional>

#include "base/diagnostics.h"

namespace corvid {

struct AgentLoopDiagnostics {
  size_t input_messages, tools;
  size_t llm_messages = 0;
  uint64_t convert_ns = 0, stream_open_ns = 0, first_event_ns = 0, wait_ns = 0, fold_ns = 0;
  uint64_t provider_events = 0, emit_calls = 0, emit_ns = 0;
  DiagnosticTimer total = {};
  std::optional<DiagnosticTimer> stream = {};

  void count_event() {
    if (provider_events++ == 0 && agent_diagnostics_enabled()) first_event_ns = stream->elapsed_ns();
  }
  ~AgentLoopDiagnostics();
};

}  // namespace corvid
