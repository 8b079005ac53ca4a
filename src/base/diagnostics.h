// Measurements of the agent's work for whoever makes it faster: lines on standard error.
#pragma once

#include <fmt/format.h>

#include <chrono>
#include <cstdint>
#include <string_view>

namespace corvid {

/// RNIMBO_AGENT_DIAGNOSTICS switches them on, unless it is "0". Read once.
bool agent_diagnostics_enabled();

/// Counts from where it was made. Reads no clock while the diagnostics are off.
class DiagnosticTimer {
 public:
  DiagnosticTimer() {
    if (agent_diagnostics_enabled()) start_ = std::chrono::steady_clock::now();
  }
  uint64_t elapsed_ns() const {
    return (std::chrono::steady_clock::now() - start_) / std::chrono::nanoseconds(1);
  }

 private:
  std::chrono::steady_clock::time_point start_;
};

/// Adds the time from its start to its end to a sum. Reads no clock while the diagnostics are off.
class TimedSection {
 public:
  explicit TimedSection(uint64_t& sum) : sum_(sum) {}
  ~TimedSection() {
    if (agent_diagnostics_enabled()) sum_ += timer_.elapsed_ns();
  }
  TimedSection(const TimedSection&) = delete;
  TimedSection& operator=(const TimedSection&) = delete;

 private:
  uint64_t& sum_;
  const DiagnosticTimer timer_;
};

/// Writes a line whole, so that those of several threads don't mix. Ask agent_diagnostics_enabled first.
void write_diagnostics(std::string line);

}  // namespace corvid
