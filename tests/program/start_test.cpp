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

// Standard input and standard error are closed before the program starts. The system gives a newly
// opened file the lowest free number, so a socket or file could land on 0 or 2 and be taken for
// them.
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

// Two obstacles at once: a file where the agent folder should be, and a port that another running
// program holds. One run has to report both, not just the first it meets.
TEST(Program, SaysWhatStandsInItsWay) {
  const TemporaryFolder home;
  ASSERT_TRUE(write_file(home / "file", ""));
  const Program other;
  const std::string port = other.url().substr(other.url().rfind(':') + 1);
  const auto ended =
      run_process({.program = parent_path(absolute_normalized_path("/proc/self/exe")) + "/corvid",
                   .arguments = {"--port", port, "--agent-dir", home / "file"},
                   .environment = clean_environment(home.path(), {})},
                  {.timeout = std::chrono::seconds(20)}, CancelToken::none());
  ASSERT_TRUE(ended) << ended.error().message;
  EXPECT_EQ(ended->exit_code, 2);
  for (const std::string& said :
       {std::string("the agent folder can't be written folder=") + home / "file",
        "bind-failed kind=address-in-use addr=127.0.0.1:" + port, "Port " + port + " is taken"})
    EXPECT_THAT(ended->output, testing::HasSubstr(said));
}

}  // namespace
}  // namespace corvid::test
