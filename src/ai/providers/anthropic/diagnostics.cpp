/*
 * Decides from the environment whether requests are measured, and writes the gathered figures as
 * one line when the object dies. Both switches are read once and then hold until the program ends.
 */
#include "ai/providers/anthropic/diagnostics.h"

#include <cstdlib>
#include <string_view>

#include "base/diagnostics.h"

namespace corvid::anthropic {
namespace {

// Indexed by Figure, so the order must be that of the enum. A name missing at the end would
// compile and print as an empty one.
constexpr std::array<std::string_view, Diagnostics::figure_count> names{
    "params_build_ns",   "normalize_ns",      "deferred_tools_ns",  "convert_messages_ns",
    "convert_tools_ns",  "context_tokens_ns", "preencoded_json_ns", "build_total_ns",
    "request_encode_ns", "request_json_ns",   "request_build_ns",   "request_body_bytes",
    "messages_bytes",    "tools_bytes",       "system_bytes",       "message_count",
    "http_wait_ns",      "sse_events",        "mapper_ns",          "mapper_pull_ns",
    "mapper_parse_ns",   "mapper_apply_ns",   "sse_first_event_ns", "total_ns",
};

// Unset and "0" mean off; anything else means on, even an empty value.
bool switched_on(const char* name) {
  const char* value = std::getenv(name);
  return value && std::string_view(value) != "0";
}

bool detailed() {
  static const bool detailed = switched_on("RNIMBO_PROVIDER_DIAGNOSTICS_DETAIL");
  return detailed;
}

}  // namespace

std::unique_ptr<Diagnostics> Diagnostics::begin() {
  // If the variable is set, it decides alone: "0" keeps this off even where the agent's
  // diagnostics are on.
  static const bool enabled = std::getenv("RNIMBO_PROVIDER_DIAGNOSTICS")
                                  ? switched_on("RNIMBO_PROVIDER_DIAGNOSTICS")
                                  : agent_diagnostics_enabled();
  return std::unique_ptr<Diagnostics>(enabled ? new Diagnostics : nullptr);
}

Diagnostics::~Diagnostics() {
  std::string line = fmt::format("RNIMBO_PROVIDER_DIAGNOSTICS provider=anthropic detail={}", detailed());
  for (size_t i = 0; i < figure_count; ++i) {
    // Without the detail these print as 0, so that the line keeps the same fields.
    const bool detail = i == messages_bytes || i == tools_bytes || i == system_bytes;
    line += fmt::format(" {}={}", names[i], detail && !detailed() ? 0 : figures_[i]);
  }
  write_diagnostics(std::move(line));
}

}  // namespace corvid::anthropic
