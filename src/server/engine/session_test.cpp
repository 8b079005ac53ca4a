#include "server/engine/session.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;

class RpcSessionTest : public testing::Test {
 protected:
  const TemporaryFolder folder_;
  const AgentPaths paths_ = resolve_agent_paths(folder_ / "agent", {}).value();
  const std::shared_ptr<SessionEvents> events_ = std::make_shared<SessionEvents>();
  RpcSession session_{{.id = "a", .cwd = folder_.path()},
                      {.paths = paths_,
                       .events = [this](const std::string&) { return events_; },
                       .on_move = [](const auto&, const auto&) {},
                       .patience = 10ms}};
};

TEST_F(RpcSessionTest, WaitsOnlySoLongForAnEngine) {
  session_.start({.program = "sleep", .arguments = {"1000"}}, /*with_extension=*/false).value();
  EXPECT_EQ(session_.request({{"type", "x"}}).error().message, "nimbo RPC command timed out");
  EXPECT_FALSE(session_.over());
  // A line that it doesn't take in cuts it off for good.
  EXPECT_EQ(session_.request({{"type", std::string(1 << 20, 'x')}}).error().kind, ErrorKind::timed_out);
  EXPECT_TRUE(session_.over());
  EXPECT_EQ(session_.request({{"type", "x"}}).error().message, "nimbo RPC stdin is closed");
}

TEST_F(RpcSessionTest, GivesTheEngineKeysButNotTheLoginToThisServer) {
  setenv("NIMBO_WEB_PASSWORD", "secret", 1);
  setenv("SOME_API_KEY", "key", 1);
  const std::string file = folder_ / "told";
  session_
      .start({.program = "/bin/sh",
              .arguments = {"-c", R"(echo "$SOME_API_KEY,$NIMBO_WEB_PASSWORD" > "$0")", file}},
             /*with_extension=*/false)
      .value();
  EXPECT_FALSE(session_.wait_until_settled());  // it has ended
  unsetenv("NIMBO_WEB_PASSWORD");
  unsetenv("SOME_API_KEY");
  EXPECT_EQ(read_file(file).value(), "key,\n");
}

}  // namespace
}  // namespace corvid::server
