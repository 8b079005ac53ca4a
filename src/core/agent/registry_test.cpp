/*
 * Runs commands through the registry on a session file in a temporary folder. The fixture writes a
 * list of models and a session "s" with the entries a and b, b being the child of a. The tests
 * send commands with command(), which opens the session if need be, and then look at the registry,
 * the events or the stored file. As the model service is only a listening socket, a prompt keeps
 * its run active until something ends it.
 */
#include "core/agent/registry.h"

#include <gmock/gmock.h>

#include "core/agent/commands.h"
#include "core/agent/session_records.h"
#include "harness/session/durable_store.h"
#include "harness/session/file.h"
#include "os/socket.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

// Models of a service that accepts connections and never answers.
class AgentSessionsTest : public testing::Test {
 protected:
  AgentSessionsTest() {
    const std::string models = fmt::format(
        R"({{"providers": {{"p": {{"baseUrl": "http://{}", "api": "anthropic-messages", "apiKey": "k",
           "models": [{{"id": "one"}}, {{"id": "two"}}]}}}}}})",
        local_address(service).text);
    write_file(folder / "agent/models.json", models).value();
    create_session_file(paths.sessions_dir, {.cwd = folder.path(),
                                             .id = "s",
                                             .lines = "{\"type\":\"x\",\"id\":\"a\"}\n"
                                                      "{\"type\":\"x\",\"id\":\"b\",\"parentId\":\"a\"}\n"})
        .value();
  }

  Json command(JsonObject members) { return run_agent_command(*sessions.open("s").value(), members).value(); }

  const TemporaryFolder folder;
  // Port 0 lets the system choose a free one; the models' address is made from what it chose.
  const Descriptor service = listen_on("127.0.0.1", 0).value();
  const AgentPaths paths = resolve_agent_paths(folder / "agent", {}).value();
  AllowedRoots roots;
  // Declared last and so destroyed first, because it holds references to the paths and roots
  // above.
  AgentSessionRegistry sessions{paths, roots};
};

TEST_F(AgentSessionsTest, GoToSleepWhenIdleAndWakeAsTheyWere) {
  // Held to the end of the test: the registry has only a weak pointer to it, and the session that
  // is opened later must get the same channel.
  auto events = sessions.events("s");
  command({{"type", "set_model"}, {"provider", "p"}, {"modelId", "two"}});
  auto page = events->subscribe();
  EXPECT_THAT(sessions.remove_idle(1h), IsEmpty());
  EXPECT_THAT(sessions.remove_idle(1ns), ElementsAre("s"));
  EXPECT_TRUE(page.over.cancelled());
  EXPECT_EQ(sessions.find("s"), nullptr);

  // The old session is gone from the registry, so this opens a new one from the file. The chosen
  // model has to survive that.
  EXPECT_EQ(command({{"type", "get_state"}}).at("model").at("id"), "two");
  // The page that had stayed open follows the new agent.
  const auto event = page.reader.next().value();
  EXPECT_EQ(std::get<SharedSessionEvent>(event)->type(), "resync");
}

TEST_F(AgentSessionsTest, StayAwakeWhileTheyWork) {
  command({{"type", "set_model"}, {"provider", "p"}, {"modelId", "one"}});
  command({{"type", "prompt"}, {"message", "Are you there?"}});
  // The limit of 1ns is long over, so only the active run keeps the session.
  EXPECT_THAT(sessions.remove_idle(1ns), IsEmpty());
  EXPECT_THAT(sessions.running_ids(), ElementsAre("s"));
  // Keeps the agent's object alive beyond remove(), to ask it afterwards.
  const auto backend = sessions.find("s")->running_backend();
  sessions.remove("s");  // ends the run
  EXPECT_THAT(sessions.ids(), IsEmpty());
  // Whoever still holds the agent must not believe that it works on.
  EXPECT_EQ(backend->prompt("Hello?", {}, QueueKind::steer).error().message, "AgentHarness was closed");
}

TEST_F(AgentSessionsTest, StopWithTheShellCommandsThatPeopleRun) {
  // stop_all() passes over sessions without an agent, so one has to be there before the shell
  // command comes.
  command({{"type", "set_model"}, {"provider", "p"}, {"modelId", "one"}});
  Result<Json> ran = nullptr;
  TaskGroup person;
  person.start("person", [&] {
    ran = run_agent_command(*sessions.open("s").value(), {{"type", "bash"}, {"command", "sleep 1000"}});
  });
  // Nothing waits for the shell command to begin: whether the stop comes before it or during its
  // sleep, it must end as aborted.
  sessions.stop_all();
  person.wait();
  EXPECT_EQ(ran.error().message, "command aborted");
}

TEST_F(AgentSessionsTest, RememberWhichToolsWereChosen) {
  command({{"type", "set_model"}, {"provider", "p"}, {"modelId", "one"}});
  using Names = std::vector<std::string>;
  // The cases run one after the other on the same session. In the first, 7 is left out as it is no
  // text. The last, without toolNames, must also undo the choice that the second has stored.
  const struct {
    JsonObject command;
    std::optional<Names> remembered;
  } cases[] = {
      {{{"toolNames", {"read", 7, "ls"}}}, Names{"read", "ls"}},
      {{{"toolNames", "read"}}, Names{"read", "bash", "edit", "write"}},  // no list: the usual ones, for good
      {{}, std::nullopt},
  };
  for (auto [members, remembered] : cases) {
    members["type"] = "set_tools";
    command(members);
    EXPECT_EQ(read_tool_selection(sessions.find("s")->place().file), remembered) << write_json(members);
  }
}

TEST_F(AgentSessionsTest, AreForkedAtTheEntryThatIsAskedFor) {
  command({{"type", "set_model"}, {"provider", "p"}, {"modelId", "one"}});
  // Forks the session, opens the copy from its file and tells whether it holds a and whether it
  // holds b.
  const auto fork = [&](JsonObject members) {
    members["type"] = "fork";
    const Json answer = command(members);
    const std::string id(answer.at("newSessionId").get_string());
    const auto copy = open_durable_session_store(paths.sessions_dir, id).value();
    return std::pair(copy->get_entry("a") != nullptr, copy->get_entry("b") != nullptr);
  };
  EXPECT_EQ(fork({}), std::pair(true, true));
  EXPECT_EQ(fork({{"entryId", "a"}}), std::pair(true, false));
  // Without an entryId the copy ends where the conversation stands. After this step that is a, so
  // b is left out.
  command({{"type", "navigate_tree"}, {"targetId", "a"}});
  EXPECT_EQ(fork({}), std::pair(true, false));
}

}  // namespace
}  // namespace corvid
