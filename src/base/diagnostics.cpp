#include "base/diagnostics.h"

#include <cstdlib>

#include "base/log.h"

namespace corvid {

bool agent_diagnostics_enabled() {
  static const bool enabled = [] {
    const char* value = std::getenv("RNIMBO_AGENT_DIAGNOSTICS");
    return value && std::string_view(value) != "0";
  }();
  return enabled;
}

void write_diagnostics(std::string line) {
  write_log_line(std::move(line));
}

}  // namespace corvid
