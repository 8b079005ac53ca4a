// The program as a whole: it starts, answers and ends.
#include <gmock/gmock.h>

#include "support/program.h"

namespace corvid::test {
namespace {

TEST(Program, AnswersAndStops) {
  const Program program;
  const Answer answer = program.get("/api/health");
  EXPECT_EQ(answer.status, 200) << answer.body;
  EXPECT_TRUE(answer.json().is_object());
}

TEST(Program, EndsAtOnceWhenKilled) {
  Program program;
  EXPECT_EQ(program.end(SIGKILL), 128 + SIGKILL);
}

}  // namespace
}  // namespace corvid::test
