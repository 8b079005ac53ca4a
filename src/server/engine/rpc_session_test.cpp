#include "server/engine/rpc_session.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/no_thread_left.h"
#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;

class RpcSessionTest : public testing::Test {
 protected:
  const TemporaryFolder folder_;
  const AgentPaths paths_ = resolve_agent_paths(folder_ / "agent", {}).value();
  AllowedRoots roots_;
  LiveSessions sessions_{paths_, roots_, {}};
  RpcSession session_{sessions_, {.id = "a", .cwd = folder_.path()}, 10ms};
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

TEST_F(RpcSessionTest, CanBeClosedWhenItCouldNotStart) {
  const NoThreadLeft none;
  (void)session_.start({.program = "sleep", .arguments = {"1000"}}, /*with_extension=*/false);
  session_.close();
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
  while (!session_.over()) std::this_thread::sleep_for(1ms);
  unsetenv("NIMBO_WEB_PASSWORD");
  unsetenv("SOME_API_KEY");
  EXPECT_EQ(read_file(file).value(), "key,\n");
}

}  // namespace
}  // namespace corvid::server
