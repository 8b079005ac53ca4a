/*
 * Counts the turns of one run against a limit, which is fixed at construction, and words the
 * notice for a run that has reached it.
 */
#include "harness/run/run_budget.h"

#include "base/log.h"
#include "base/text.h"
#include "os/env_text.h"

namespace corvid {
namespace {

// Unset or blank text gives 0 quietly. Text that is no number, or one above UINT32_MAX, gives 0
// with a warning.
uint32_t read_max_turns_per_run() {
  constexpr const char* variable = "RNIMBO_MAX_TURNS_PER_RUN";
  const std::string value = env_text(variable).value_or("");
  if (trim(value).empty()) return 0;
  const auto turns = parse_unsigned(trim(value));
  if (turns && *turns <= UINT32_MAX) return static_cast<uint32_t>(*turns);
  log_warn("corvid_harness::run_budget",
           fmt::format("{} is not a number; running without a turn ceiling", variable), {{"value", value}});
  return 0;
}

}  // namespace

RunBudget::RunBudget(std::optional<uint32_t> max_turns)
    : max_turns_(max_turns ? *max_turns : read_max_turns_per_run()) {}

// With a limit of 3 the third call is the first to return true.
bool RunBudget::count_turn() {
  ++turns_;
  return max_turns_ > 0 && turns_ >= max_turns_;
}

std::optional<std::string> RunBudget::stop_notice() const {
  if (max_turns_ == 0 || turns_ < max_turns_) return std::nullopt;
  return fmt::format(
      "Stopped after {} turns in a single run (limit {}). The task may be unfinished — send a "
      "follow-up to continue.",
      turns_, max_turns_);
}

}  // namespace corvid
