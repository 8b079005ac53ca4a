#include "server/agent_commands.h"

#include "core/agent/registry.h"
#include "harness/session/file.h"
#include "server/engine/pool.h"
#include "server/routes/routes_fixture.h"

namespace corvid::server {
namespace {

TEST_F(RoutesTest, CommandsGoToWhoeverHasTheSessionByItsFile) {
  state.agents = std::make_unique<AgentSessionRegistry>(state.paths, state.workspace_roots);
  state.engines = std::make_unique<RpcPool>(state.paths, *state.agents, RpcPoolOptions());
  const std::string file =
      create_session_file(state.paths.sessions_dir, {.cwd = folder.path(), .id = "one"}).value();
  // Someone opened it for our own agent just before it was given to the engine.
  record_session_backend(file, AgentBackendKind::quick).value();
  state.agents->open("one").value();
  record_session_backend(file, AgentBackendKind::rpc).value();
  const AgentAnswer answer = handle_agent_command(state, "one", {{"type", "get_state"}});
  EXPECT_THAT(write_json(answer.body), testing::HasSubstr("start nimbo rpc"));  // there is none here
  EXPECT_EQ(state.agents->find("one"), nullptr);
}

}  // namespace
}  // namespace corvid::server
