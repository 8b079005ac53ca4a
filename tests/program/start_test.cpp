// The program as a whole: it starts, answers and stops.
#include <gmock/gmock.h>

#include "os/path.h"
#include "os/process.h"
#include "os/temporary_folder.h"
#include "support/program.h"

namespace corvid::test {
namespace {

TEST(Program, AnswersAndStops) {
  const Program program;
  const Answer answer = program.get("/api/health");
  EXPECT_EQ(answer.status, 200) << answer.body;
  EXPECT_TRUE(answer.json().is_object());
}

TEST(Program, TakesNothingElseForClosedStandardStreams) {
  const TemporaryFolder home;
  const std::string program = parent_path(absolute_normalized_path("/proc/self/exe")) + "/corvid";
  const auto ended =
      run_process({.program = "sh",
                   .arguments = {"-c", "exec \"$0\" --port 0 --exit-on-stdin-eof <&- 2>&-", program},
                   .environment = clean_environment(home.path(), {})},
                  {.timeout = std::chrono::seconds(20)}, CancelToken::none());
  ASSERT_TRUE(ended) << ended.error().message;
  EXPECT_EQ(ended->exit_code, 0) << ended->output;
}

}  // namespace
}  // namespace corvid::test
