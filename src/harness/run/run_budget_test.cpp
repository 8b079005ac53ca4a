/*
 * Checks where the limit comes from by counting turns until the budget says stop, with 9 standing
 * for no limit.
 */
#include "harness/run/run_budget.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace corvid {
namespace {

// The turns that a run gets, up to 9.
int count_turns(RunBudget budget) {
  // Starts at 1 because the turn that reaches the limit counts too: with 3, two calls return false
  // and the third ends the loop.
  int turns = 1;
  while (turns < 9 && !budget.count_turn()) ++turns;
  return turns;
}

TEST(RunBudget, TakesItsLimitFromTheHarnessOrTheEnvironment) {
  const std::pair<const char*, int> cases[] = {{" 3 ", 3}, {"+3", 3},   {"0", 9},
                                               {"", 9},    {"many", 9}, {"4294967296", 9}};
  for (const auto& [value, turns] : cases) {
    ::setenv("RNIMBO_MAX_TURNS_PER_RUN", value, /*replace=*/1);
    EXPECT_EQ(count_turns(RunBudget({})), turns) << value;
  }
  ::setenv("RNIMBO_MAX_TURNS_PER_RUN", "3", /*replace=*/1);
  EXPECT_EQ(count_turns(RunBudget(5)), 5);
  EXPECT_EQ(count_turns(RunBudget(0)), 9);
  ::unsetenv("RNIMBO_MAX_TURNS_PER_RUN");
}

}  // namespace
}  // namespace corvid
