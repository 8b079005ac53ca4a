// The number of turns that a run may take, so that a model can't go on calling tools for ever.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace corvid {

class RunBudget {
 public:
  /// Without a limit of the harness's own, RNIMBO_MAX_TURNS_PER_RUN gives it. 0 is no limit.
  explicit RunBudget(std::optional<uint32_t> max_turns);

  /// True when the run has to stop.
  bool count_turn();
  /// What the conversation says when the run was stopped.
  std::optional<std::string> stop_notice() const;

 private:
  const uint32_t max_turns_;
  uint32_t turns_ = 0;
};

}  // namespace corvid
