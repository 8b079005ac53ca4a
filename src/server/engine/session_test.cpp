#include "server/engine/session.h"

#include <gtest/gtest.h>

#include "os/temporary_folder.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;

TEST(RpcSession, WaitsOnlySoLongForAnEngine) {
  const TemporaryFolder folder;
  const AgentPaths paths = resolve_agent_paths(folder / "agent", {}).value();
  const auto events = std::make_shared<SessionEvents>();
  RpcSession session({.id = "a", .cwd = folder.path()}, {.paths = paths,
                                                         .events = [&](const std::string&) { return events; },
                                                         .on_move = [](const auto&, const auto&) {},
                                                         .patience = 10ms});
  session.start({.program = "sleep", .arguments = {"1000"}}, /*with_extension=*/false).value();
  EXPECT_EQ(session.request({{"type", "x"}}).error().message, "nimbo RPC command timed out");
  EXPECT_FALSE(session.over());
  // A line that it doesn't take in cuts it off for good.
  EXPECT_EQ(session.request({{"type", std::string(1 << 20, 'x')}}).error().kind, ErrorKind::timed_out);
  EXPECT_TRUE(session.over());
  EXPECT_EQ(session.request({{"type", "x"}}).error().message, "nimbo RPC stdin is closed");
}

}  // namespace
}  // namespace corvid::server
