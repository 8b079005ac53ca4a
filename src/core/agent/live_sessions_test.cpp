/*
 * Tests the table with real agents for the quick backend and an engine without any work for the
 * rpc one. The fixture stores one session, "s", whose model service listens but never answers, so
 * a run stays active until something ends it. Most tests send it commands and then check what
 * LiveSessions reports or closes. Two let several threads use the same session while it changes
 * hands, and wait on a counter so that the turns really mix.
 */
#include "core/agent/live_sessions.h"

#include <gmock/gmock.h>

#include "core/agent/session_records.h"
#include "core/agent/start.h"
#include "harness/session/durable_store.h"
#include "harness/session/file.h"
#include "os/socket.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

// Does nothing, and counts how many there are between their start and their end.
class IdleEngine final : public SessionWorker {
 public:
  // The counters belong to the fixture and outlive each engine, so they can still be read when it
  // has gone.
  IdleEngine(SessionPlace place, std::atomic<int>& count, std::atomic<int>& most)
      : place_(std::move(place)), count_(count), most_(most) {}

  AgentBackendKind kind() const override { return AgentBackendKind::rpc; }
  SessionPlace place() const override { return place_; }
  Result<> wake(const Json&) override {
    const std::lock_guard lock(mutex_);
    // This is the error on which LiveSessions::wake tries again with a new worker, once this one
    // is over.
    if (over_) return fail_cancelled();
    // Counts once however often it is woken, and keeps the highest count: two awake at the same
    // time would leave 2 there for good.
    if (!std::exchange(awake_, true)) most_ = std::max<int>(most_, ++count_);
    return {};
  }
  Result<Json> run_command(const Json&) override { return nullptr; }
  Json state(SystemPrompt) const override { return nullptr; }
  bool busy() const override { return false; }
  bool has_waiting_messages() const override { return false; }
  std::map<std::string, Json> questions() const override { return {}; }
  // Leaves the count as it is, so that a test can tell stopped from closed.
  void stop() override { over_ = true; }
  void close() override {
    stop();
    const std::lock_guard lock(mutex_);
    if (std::exchange(awake_, false)) --count_;
  }
  bool over() const override { return over_; }

 private:
  const SessionPlace place_;
  std::atomic<int>&count_, &most_;
  std::mutex mutex_;
  bool awake_ = false;
  std::atomic<bool> over_ = false;
};

// Models of a service that accepts connections and never answers.
class LiveSessionsTest : public testing::Test {
 protected:
  // The members are ready before this body runs, so the port is known and can go into the models
  // file. The session starts on the quick backend with two entries, "b" behind "a".
  LiveSessionsTest() {
    const std::string models = fmt::format(
        R"({{"providers": {{"p": {{"baseUrl": "http://{}", "api": "anthropic-messages", "apiKey": "k",
           "models": [{{"id": "one"}}, {{"id": "two"}}]}}}}}})",
        local_address(service).text);
    write_file(folder / "agent/models.json", models).value();
    const std::string file =
        create_session_file(paths.sessions_dir,
                            {.cwd = folder.path(),
                             .id = "s",
                             .lines = "{\"type\":\"x\",\"id\":\"a\"}\n"
                                      "{\"type\":\"x\",\"id\":\"b\",\"parentId\":\"a\"}\n"})
            .value();
    record_session_backend(file, AgentBackendKind::quick).value();
  }

  // The handle lasts only until the end of the statement, so no use remains afterwards and
  // remove_idle may close the session.
  Json command(JsonObject members) { return sessions.open("s").value()->run_command(members).value(); }

  const TemporaryFolder folder;
  const Descriptor service = listen_on("127.0.0.1", 0).value();
  const AgentPaths paths = resolve_agent_paths(folder / "agent", {}).value();
  AllowedRoots roots;
  std::atomic<int> engines = 0, most_engines = 0;
  // The last member is destroyed first, while the paths, roots and counters that it refers to
  // still exist.
  LiveSessions sessions{paths, roots, {.make = [this](auto&, SessionPlace place, auto) {
                          return std::make_shared<IdleEngine>(std::move(place), engines, most_engines);
                        }}};
};

TEST_F(LiveSessionsTest, GoToSleepWhenIdleAndWakeAsTheyWere) {
  auto events = sessions.events("s");
  command({{"type", "set_model"}, {"provider", "p"}, {"modelId", "two"}});
  auto page = events->subscribe();
  EXPECT_THAT(sessions.remove_idle(1h), IsEmpty());
  auto held = sessions.open("s").value();
  // With a limit of 1 ns any pause is too long, so it is only the handle that keeps the session
  // open.
  EXPECT_THAT(sessions.remove_idle(1ns), IsEmpty());
  held = nullptr;
  EXPECT_THAT(sessions.remove_idle(1ns), ElementsAre("s"));
  EXPECT_TRUE(page.over.cancelled());
  EXPECT_EQ(sessions.find("s"), nullptr);

  // The command opens a new worker, which must come up with the model that was chosen before the
  // old one closed.
  EXPECT_EQ(command({{"type", "get_state"}}).at("model").at("id"), "two");
  // The page that had stayed open follows the new agent.
  const auto event = page.reader.next().value();
  EXPECT_EQ(std::get<SharedSessionEvent>(event)->type(), "resync");
}

TEST_F(LiveSessionsTest, StayAwakeWhileTheyWorkOrMessagesWait) {
  command({{"type", "set_model"}, {"provider", "p"}, {"modelId", "one"}});
  auto page = sessions.events("s")->subscribe();
  // The first prompt begins a run that gets no answer, and the second waits behind it. That lets
  // both reasons be tested in turn: abort ends the run but leaves the waiting message.
  command({{"type", "prompt"}, {"message", "Are you there?"}});
  command({{"type", "prompt"}, {"message", "Hello?"}});
  EXPECT_THAT(sessions.remove_idle(1ns), IsEmpty());
  EXPECT_THAT(sessions.running_ids(), ElementsAre("s"));
  EXPECT_EQ(sessions.change_backend("s", AgentBackendKind::rpc).error().message,
            "Cannot change the agent backend while the session is running");
  const auto wait_for = [&](std::string_view type) {
    while (std::get<SharedSessionEvent>(page.reader.next().value())->type() != type) {
    }
  };
  wait_for("agent_start");
  command({{"type", "abort"}});
  wait_for("prompt_done");
  EXPECT_THAT(sessions.remove_idle(1ns), IsEmpty());
  EXPECT_EQ(sessions.change_backend("s", AgentBackendKind::rpc).error().message,
            "Cannot change the agent backend while messages wait to be sent");
  command({{"type", "clear_queue"}});
  EXPECT_THAT(sessions.remove_idle(1ns), ElementsAre("s"));
}

TEST_F(LiveSessionsTest, EndWithTheirRunsWhenTheyAreRemoved) {
  command({{"type", "set_model"}, {"provider", "p"}, {"modelId", "one"}});
  command({{"type", "prompt"}, {"message", "Are you there?"}});
  const auto worker = sessions.find("s");
  bool was_free = false;
  // The function runs after the close and before remove returns, so the flag is set by the time it
  // is checked.
  sessions.remove("s", [&] { was_free = worker->over() && !worker->busy(); });
  EXPECT_TRUE(was_free);
  EXPECT_THAT(sessions.all(), IsEmpty());
  // Whoever still holds the worker must not believe that it works on.
  EXPECT_FALSE(worker->run_command({{"type", "prompt"}, {"message", "Hello?"}}));
}

TEST_F(LiveSessionsTest, StopWithTheShellCommandsThatPeopleRun) {
  command({{"type", "set_model"}, {"provider", "p"}, {"modelId", "one"}});
  // Starts as a success, so the check below proves that the command came back with an error.
  Result<Json> ran = nullptr;
  const auto session = sessions.open("s").value();
  TaskGroup person;
  (void)person.start("person",
                     [&] { ran = session->run_command({{"type", "bash"}, {"command", "sleep 1000"}}); });
  sessions.stop_all();
  person.wait();
  EXPECT_FALSE(ran);
  EXPECT_EQ(sessions.open("s").error().message, "corvid is stopping");
}

TEST_F(LiveSessionsTest, AreGoneOnceAllAreClosed) {
  sessions.change_backend("s", AgentBackendKind::rpc).value();
  sessions.wake("s").value();
  // Stopping leaves the engine counted, hence 1 here and 0 only after close_all.
  sessions.stop_all();
  EXPECT_EQ(engines, 1);
  sessions.close_all();
  EXPECT_EQ(engines, 0);
}

// While one thread gives the session away again and again, others use it: no two workers at a time, and
// nobody is turned away.
TEST_F(LiveSessionsTest, ChangeHandsWhileOthersUseThem) {
  TaskGroup people;
  std::atomic<int> uses = 0;
  for (int i = 0; i < 3; ++i)
    (void)people.start("person", [&] {
      while (!people.token().cancelled()) {
        EXPECT_TRUE(sessions.wake("s"));
        ++uses;
      }
    });
  for (int i = 0; i < 50; ++i) {
    // Each round ends only when somebody has used the session since it began, so the others do get
    // in between the changes.
    const int before = uses;
    // Round 0 goes to rpc, round 1 back to quick, and so on. An engine that outlived its turn
    // would still be counted when the next one wakes, and most_engines would reach 2.
    const auto kind = i % 2 ? AgentBackendKind::quick : AgentBackendKind::rpc;
    EXPECT_TRUE(sessions.change_backend("s", kind));
    EXPECT_EQ(sessions.wake("s").value()->kind(), kind);
    while (uses == before) std::this_thread::yield();
  }
  people.cancel();
  people.wait();
  EXPECT_EQ(most_engines, 1);
}

// What is said to a conversation must not end up in its copy.
TEST_F(LiveSessionsTest, LetTheirEngineGoOnlyWhenNobodyTalksWithIt) {
  sessions.change_backend("s", AgentBackendKind::rpc).value();
  // This type doesn't belong to a move, so wake has to wait while somebody holds the session back.
  const Json message{{"type", "prompt"}};
  std::atomic<SessionWorker*> gone = nullptr;
  TaskGroup people;
  std::atomic<int> uses = 0;
  for (int i = 0; i < 3; ++i)
    (void)people.start("person", [&] {
      while (!people.token().cancelled()) {
        const auto engine = sessions.wake("s", message).value();
        std::this_thread::yield();
        EXPECT_NE(engine.get(), gone);
        ++uses;
      }
    });
  for (int i = 0; i < 50; ++i) {
    const int before = uses;
    // The handle makes this thread a user, as hold_back expects of its caller, which then waits
    // until the others have given theirs back.
    const auto engine = sessions.wake("s", message).value();
    EXPECT_TRUE(sessions.hold_back("s", [&] {
      // It may ask whether it should go: nobody who answers that waits for its end.
      EXPECT_EQ(sessions.wake("s", {{"type", "extension_ui_response"}}).value().get(), engine.get());
      gone = engine.get();
      // The engine goes on under the new id, and the next wake of "s" makes another. The copies
      // pile up: once eight engines are there, the default limit, make_room closes the one that
      // has been idle for longest.
      sessions.move("s", fmt::format("copy {}", i));
    }));
    while (uses == before) std::this_thread::yield();
  }
  people.cancel();
  people.wait();
}

TEST_F(LiveSessionsTest, LeaveNothingWhenTheirStartFails) {
  const NewSession session{.cwd = folder.path(),
                           .backend = AgentBackendKind::quick,
                           .choices = {.provider = "p", .model_id = "none"}};
  // Counts files as well as workers, since a failed start could leave a session behind on disk.
  const auto files = [&] {
    return list_folder(join_path(paths.sessions_dir, session_dir_name_for_cwd(folder.path()))).value().size();
  };
  const size_t before = files();
  EXPECT_FALSE(start_session(sessions, session));
  EXPECT_EQ(files(), before);
  EXPECT_THAT(sessions.all(), IsEmpty());
}

TEST_F(LiveSessionsTest, RememberWhichToolsWereChosen) {
  command({{"type", "set_model"}, {"provider", "p"}, {"modelId", "one"}});
  using Names = std::vector<std::string>;
  // The 7 is dropped because it is no string, and a value that is no list gives the usual four
  // tools. Without toolNames, what the case before had stored is cleared, so the order of the
  // cases matters.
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
    EXPECT_EQ(sessions.record(sessions.find("s")->place().file).tools, remembered) << write_json(members);
  }
}

TEST_F(LiveSessionsTest, AreForkedAtTheEntryThatIsAskedFor) {
  command({{"type", "set_model"}, {"provider", "p"}, {"modelId", "one"}});
  const auto fork = [&](JsonObject members) {
    members["type"] = "fork";
    const Json answer = command(members);
    const std::string id(answer.at("newSessionId").get_string());
    const auto copy = open_durable_session_store(paths.sessions_dir, id).value();
    return std::pair(copy->get_entry("a") != nullptr, copy->get_entry("b") != nullptr);
  };
  EXPECT_EQ(fork({}), std::pair(true, true));
  EXPECT_EQ(fork({{"entryId", "a"}}), std::pair(true, false));
  // Goes back to "a", so a fork without an entry id now ends there and leaves "b" out.
  command({{"type", "navigate_tree"}, {"targetId", "a"}});
  EXPECT_EQ(fork({}), std::pair(true, false));
}

}  // namespace
}  // namespace corvid
