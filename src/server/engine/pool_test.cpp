/*
 * Runs an RpcPool against a small shell script in place of the engine, with real session files in
 * a temporary folder. The script answers each request with success, and a file named "busy" in the
 * session's folder makes it report a run. So the tests decide through files which engines work,
 * and read from alive which are left. The pool has room for two engines, which lets a third
 * session force one out.
 */
#include "server/engine/pool.h"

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

// The order of the members matters: each is built from those above it, and the pool is destroyed
// before the folder in which its engines work.
class RpcPoolTest : public testing::Test {
 protected:
  std::string add_session(const std::string& id) {
    // Becomes the session's cwd, and so the place where its engine looks for "busy".
    create_folders(folder_ / id).value();
    create_session_file(paths_.sessions_dir, {.cwd = folder_ / id, .id = id}).value();
    return id;
  }
  // Ended engines are left out. The ids come sorted, because the pool keeps them in a map.
  std::vector<std::string> alive() const {
    std::vector<std::string> ids;
    for (const Json& info : pool_.debug_info()) ids.emplace_back(info.at("sessionId").as_string());
    return ids;
  }

  const TemporaryFolder folder_;
  const AgentPaths paths_ = resolve_agent_paths(folder_ / "agent", {}).value();
  AllowedRoots roots_;
  AgentSessionRegistry agents_{paths_, roots_};
  RpcPool pool_{paths_, agents_, {.command = {"/bin/sh", {"-c", engine}}, .limit = 2}};
};

TEST_F(RpcPoolTest, MakesRoomByEndingWhoeverIsIdleLongest) {
  for (const char* id : {"a", "b", "c", "d"}) add_session(id);
  EXPECT_TRUE(pool_.open("a"));
  EXPECT_TRUE(pool_.open("b"));
  EXPECT_TRUE(pool_.open("a"));  // b is idle longer now
  // Kept in a variable on purpose: this handle protects c from being ended further down. The
  // handles from the calls above are gone at the end of their statements.
  const auto used = pool_.open("c");
  EXPECT_TRUE(used);
  EXPECT_THAT(alive(), ElementsAre("a", "c"));

  // Neither who works nor who is being given a command has to go.
  write_file(folder_ / "a/busy", "").value();
  // The pool learns of the run only when the engine is asked again. Now a is busy and c is held,
  // so d finds no room.
  pool_.find("a")->refresh_state();
  EXPECT_EQ(
      pool_.open("d").error().message,
      "nimbo RPC session limit reached (2); close idle sessions or raise CORVID_NIMBO_RPC_MAX_SESSIONS");
  EXPECT_THAT(alive(), ElementsAre("a", "c"));
}

TEST_F(RpcPoolTest, EndsIdleEngines) {
  for (const char* id : {"a", "b"}) add_session(id);
  write_file(folder_ / "a/busy", "").value();
  // Opening asks for the state at the end, so a is known to be busy without a further request.
  EXPECT_TRUE(pool_.open("a"));
  EXPECT_TRUE(pool_.open("b"));
  // Zero means no removal at all, not that everything is idle long enough.
  EXPECT_THAT(pool_.remove_idle(0ns), ElementsAre());
  EXPECT_THAT(pool_.remove_idle(1h), ElementsAre());
  // Both have been unused for longer than this, but a has a run.
  EXPECT_THAT(pool_.remove_idle(1ns), ElementsAre("b"));
  EXPECT_THAT(alive(), ElementsAre("a"));
}

TEST_F(RpcPoolTest, LeavesSessionsAloneThatOurOwnAgentHas) {
  add_session("a");
  const std::string file = find_session_path(paths_.sessions_dir, "a").value();
  record_session_backend(file, AgentBackendKind::quick).value();
  EXPECT_EQ(pool_.open("a").error().message, "Session a has been given to another backend");
  // The refused session must not keep one of the two places.
  EXPECT_THAT(alive(), ElementsAre());
  record_session_backend(file, AgentBackendKind::rpc).value();
  EXPECT_TRUE(pool_.open("a"));
}

TEST_F(RpcPoolTest, SaysWhyThereIsNoEngine) {
  add_session("a");
  EXPECT_EQ(pool_.open("b").error().kind, ErrorKind::not_found);
  write_file(folder_ / "agent/corvid-subagent-locks/a.json", "{}").value();
  EXPECT_EQ(pool_.open("a").error().message, "Session a is owned by a running subagent process");
  // Without this the two pools below would fail at the lock and never try their engines.
  remove_file(folder_ / "agent/corvid-subagent-locks/a.json").value();
  // Two different failures: this program can't be started at all, while /bin/false starts and
  // exits at once.
  RpcPool without(paths_, agents_, {.command = {"/none/nimbo", {}}});
  EXPECT_EQ(without.open("a").error().message,
            "start nimbo rpc: /none/nimbo: No such file or directory (program /none/nimbo, cwd " +
                (folder_ / "a") + ")");
  RpcPool dying(paths_, agents_, {.command = {"/bin/false", {}}});
  EXPECT_EQ(dying.open("a").error().message, "nimbo rpc process exited");
}

}  // namespace
}  // namespace corvid::server
