#include "agent/agent_loop_diagnostics.h"

namespace corvid {

AgentLoopDiagnostics::~AgentLoopDiagnostics() {
  if (!agent_diagnostics_enabled()) return;
  // The order and the names are read by scripts; what costs nothing here stays 0.
  write_diagnostics(fmt::format(
      "RNIMBO_AGENT_DIAGNOSTICS phase=assistant input_messages={} llm_messages={} tools={} transform_ns=0 "
      "history_clone_ns=0 context_build_ns=0 convert_ns={} stream_open_ns={} first_event_ns={} "
      "first_poll_ns={} provider_events={} emit_calls={} emit_ns={} fold_ns={} stream_ns={} total_ns={}",
      input_messages, llm_messages, tools, convert_ns, stream_open_ns, first_event_ns, first_event_ns,
      provider_events, emit_calls, emit_ns, fold_ns, stream ? stream->elapsed_ns() : 0, total.elapsed_ns()));
}

}  // namespace corvid
