#include "server/engine/worker.h"

#include <gmock/gmock.h>

#include "core/agent/session_records.h"
#include "harness/session/file.h"
#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

// Says yes to everything, and that a run is active when there is a file "busy" in its folder.
constexpr const char* engine = R"(while read -r line; do
  id=${line##*'"id":"'}; test -e busy && busy=true || busy=false
  echo '{"type":"response","id":"'"${id%%'"'*}"'","success":true,"data":{"isStreaming":'$busy'}}'
done)";

class EngineWorkerTest : public testing::Test {
 protected:
  std::string add_session(const std::string& id) {
    create_folders(folder_ / id).value();
    create_session_file(paths_.sessions_dir, {.cwd = folder_ / id, .id = id}).value();
    return id;
  }
  std::vector<std::string> alive() const {
    std::vector<std::string> ids;
    for (const auto& worker : sessions_.all()) ids.push_back(worker->place().id);
    return ids;
  }

  const TemporaryFolder folder_;
  const AgentPaths paths_ = resolve_agent_paths(folder_ / "agent", {}).value();
  AllowedRoots roots_;
  LiveSessions sessions_{paths_, roots_,
                         engine_workers({.command = {"/bin/sh", {"-c", engine}}, .limit = 2})};
};

TEST_F(EngineWorkerTest, MakesRoomByEndingWhoeverIsIdleLongest) {
  for (const char* id : {"a", "b", "c", "d"}) add_session(id);
  EXPECT_TRUE(sessions_.wake("a"));
  EXPECT_TRUE(sessions_.wake("b"));
  EXPECT_TRUE(sessions_.wake("a"));  // b is idle longer now
  const auto used = sessions_.wake("c");
  EXPECT_TRUE(used);
  EXPECT_THAT(alive(), ElementsAre("a", "c"));

  // Neither who works nor who is being given a command has to go.
  write_file(folder_ / "a/busy", "").value();
  sessions_.find("a")->run_command({{"type", "get_state"}}).value();
  EXPECT_EQ(
      sessions_.wake("d").error().message,
      "nimbo RPC session limit reached (2); close idle sessions or raise CORVID_NIMBO_RPC_MAX_SESSIONS");
  EXPECT_THAT(alive(), ElementsAre("a", "c"));
}

TEST_F(EngineWorkerTest, EndsIdleEngines) {
  for (const char* id : {"a", "b"}) add_session(id);
  write_file(folder_ / "a/busy", "").value();
  EXPECT_TRUE(sessions_.wake("a"));
  EXPECT_TRUE(sessions_.wake("b"));
  EXPECT_THAT(sessions_.remove_idle(0ns), ElementsAre());
  EXPECT_THAT(sessions_.remove_idle(1h), ElementsAre());
  EXPECT_THAT(sessions_.remove_idle(1ns), ElementsAre("b"));
  EXPECT_THAT(alive(), ElementsAre("a"));
}

// Whoever is told of a change that is none learns to pass over the next.
TEST_F(EngineWorkerTest, KnowsWhetherAnEngineWouldFindSomethingElse) {
  for (const char* id : {"a", "b"}) add_session(id);
  record_tool_selection(find_session_path(paths_.sessions_dir, "b").value(), {{"read"}}).value();
  for (const char* id : {"a", "b"}) EXPECT_TRUE(sessions_.wake(id));
  const auto told = [&] {
    std::string ids;
    for (const auto& worker : sessions_.all())
      if (worker->newer_equipment(CancelToken::none())) ids += worker->place().id;
    return ids;
  };
  const struct {
    const char *file, *text, *told;
  } changes[] = {
      {"agent/mcp.json", R"({"mcpServers": {"birds": {"command": "true", "enabled": false}}})", ""},
      {"agent/mcp.json", R"({"mcpServers": {"birds": {"command": "true"}}})", "ab"},
      {"agent/mcp.json", R"({"mcpServers": {}})", ""},
      {"agent/settings.json", R"({"defaultTools": ["read", "ls"]})", "a"},
      {"b/AGENTS.md", "Whistle.", "ab"},
  };
  for (const auto& [file, text, expected] : changes) {
    write_file(folder_ / file, text).value();
    EXPECT_EQ(told(), expected) << file << " " << text;
  }
}

TEST_F(EngineWorkerTest, SaysWhyThereIsNoEngine) {
  add_session("a");
  EXPECT_EQ(sessions_.wake("b").error().kind, ErrorKind::not_found);
  write_file(folder_ / "agent/corvid-subagent-locks/a.json", "{}").value();
  EXPECT_EQ(sessions_.wake("a").error().message, "Session a is owned by a running subagent process");
  remove_file(folder_ / "agent/corvid-subagent-locks/a.json").value();
  LiveSessions without(paths_, roots_, engine_workers({.command = {"/none/nimbo", {}}}));
  EXPECT_EQ(without.wake("a").error().message,
            "start nimbo rpc: /none/nimbo: No such file or directory (program /none/nimbo, cwd " +
                (folder_ / "a") + ")");
  LiveSessions dying(paths_, roots_, engine_workers({.command = {"/bin/false", {}}}));
  EXPECT_EQ(dying.wake("a").error().message, "nimbo rpc process exited");
}

}  // namespace
}  // namespace corvid::server
