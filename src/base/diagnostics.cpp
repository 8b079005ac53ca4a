/*
 * Reads the switch from the environment at the first call and keeps the answer; a line goes out
 * together with its newline in one write.
 */
#include "base/diagnostics.h"

#include <cstdio>
#include <cstdlib>

namespace corvid {

bool agent_diagnostics_enabled() {
  static const bool enabled = [] {
    const char* value = std::getenv("RNIMBO_AGENT_DIAGNOSTICS");
    return value && std::string_view(value) != "0";
  }();
  return enabled;
}

void write_diagnostics(std::string line) {
  line += '\n';
  std::fwrite(line.data(), 1, line.size(), stderr);
}

}  // namespace corvid
