// The program as a whole: it starts, answers and stops.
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

}  // namespace
}  // namespace corvid::test
