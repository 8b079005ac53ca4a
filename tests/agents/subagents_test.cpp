/*
 * Runs subagents against a scripted model and checks what reaches the parent session, the stored
 * records and the model's requests. The replies are scripted first, because the parent and its
 * subagents draw on the same script. A test then starts a subagent directly or lets the parent's
 * model call the "subagent" tool. Requests are numbered from 0 over all sessions, so a number
 * tells who asked and when. A silent reply keeps a subagent at work, and its slot taken, until
 * something stops it.
 */
#include "core/subagents/tools.h"

#include "agents/fixture.h"
#include "base/text.h"
#include "core/settings/settings.h"

namespace corvid::test {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

class SubagentsTest : public AgentsTest {
 protected:
  // The body runs after the member `subagents` has been made, so the tool source can take it here.
  SubagentsTest() {
    set_subagents_enabled(paths, true).value();
    sessions.tool_sources().add(new_subagent_tool_source(paths, subagents));
  }
  // Stops the work while `subagents` and the sessions of the base class still exist; they are
  // destroyed after this body.
  ~SubagentsTest() override { subagents.stop(); }

  SessionPlace parent() { return sessions.open("s").value()->place(); }
  SubagentRecord start(std::string task, bool background = true) {
    return subagents
        .start({.parent = parent(),
                .task = std::move(task),
                .description = "work",
                .run_in_background = background},
               CancelToken::none())
        .value();
  }
  SubagentRecord end_of(const SubagentRecord& record) const {
    return subagents.wait_for(record.session_id, 20s, CancelToken::none()).value();
  }

  Subagents subagents{sessions};
};

TEST_F(SubagentsTest, TellTheirParentOnceAndStayInTheirFiles) {
  workshop.script.set_last_answer(ModelReply{{Say{"Found it."}}});
  const auto agent = backend();
  // Subscribed before the start, so that the parent's "prompt_done" can't pass unseen.
  auto page = sessions.events("s")->subscribe();
  const SubagentRecord record = end_of(start("Look there"));
  EXPECT_EQ(record.status, SubagentStatus::completed) << record.error.value_or("");
  EXPECT_EQ(record.result, "Found it.");
  wait_for_event(page, "prompt_done");

  const std::string last = write_json(request(workshop.model.request_count() - 1).at("messages"));
  EXPECT_THAT(last, HasSubstr("background subagent's report delivered by Corvid"));
  EXPECT_THAT(last, HasSubstr("Found it."));
  // The subagent asks once, and the parent once when the report comes. A third request would mean
  // that it was told again.
  EXPECT_EQ(workshop.model.request_count(), 2);

  // What the file holds has to give the same text as the record in memory.
  const auto stored = read_subagent_record(record.session_path).value();
  EXPECT_EQ(format_subagent_result_text(stored), format_subagent_result_text(record));
  EXPECT_EQ(stored.task, "Look there");
  EXPECT_EQ(stored.parent_session_id, "s");
  std::vector<std::string> statuses;
  auto file = SessionReader::open(record.session_path).value();
  while (const Json* note = file.next("corvid:subagent-status").value())
    statuses.emplace_back(note->at("data").at("status").get_string());
  EXPECT_THAT(statuses, ElementsAre("queued", "running", "running", "completed"));
}

// Its model was told that the report would come.
TEST_F(SubagentsTest, TellTheirParentOnceItIsFreeWhenAnotherProgramHadIt) {
  // The first subagent holds the one slot, so the one that the parent's model asks for has to
  // queue.
  subagents.set_max_concurrent(1);
  // The order matters: silence goes to the first subagent, the call and "It will come." to the
  // parent's first prompt, and "Found it." to all later requests.
  workshop.script.add(ModelReply{{Silence{}}});
  workshop.script.add(ModelReply{
      {Call{.name = "subagent",
            .arguments = R"({"prompt": "Look", "description": "a look", "run_in_background": true})"}}});
  workshop.script.add(ModelReply{{Say{"It will come."}}});
  workshop.script.set_last_answer(ModelReply{{Say{"Found it."}}});
  (void)backend();
  const SubagentRecord first = start("One", false);
  // The first subagent must have taken the silent reply before the parent asks, or the parent
  // would get it.
  ASSERT_TRUE(workshop.model.request(0));
  auto page = sessions.events("s")->subscribe();
  const auto ask = [&] {
    command({{"type", "prompt"}, {"message", "Go on"}});
    wait_for_event(page, "prompt_done");
    return write_json(request(workshop.model.request_count() - 1).at("messages"));
  };
  ask();
  // The parent's turn is over, so without the first one's id the queued subagent's is left.
  std::vector<std::string> second = sessions.running_ids();
  std::erase(second, first.session_id);
  {
    // Holds the parent's file as another program would. The abort below frees the slot, so the
    // second subagent runs and ends while its report can't be delivered.
    const auto elsewhere = FileClaim::take(parent().file, 1s, CancelToken::none()).value();
    sessions.find(first.session_id)->run_command({{"type", "abort"}}).value();
    while (subagents.find(second.at(0))) std::this_thread::sleep_for(10ms);
  }
  // Finding the same place from both ends means that the report is there once. The second round
  // would show a report that is delivered again with a later prompt.
  for (int i = 0; i < 2; ++i) {
    const std::string messages = ask();
    const size_t report = messages.find("report delivered by Corvid");
    EXPECT_NE(report, messages.npos);
    EXPECT_EQ(report, messages.rfind("report delivered by Corvid"));
  }
}

TEST_F(SubagentsTest, FailWhereAnotherProgramWorksWhenTheirTurnComes) {
  subagents.set_max_concurrent(1);
  workshop.script.set_last_answer(ModelReply{{Silence{}}});
  const SubagentRecord first = start("One"), second = start("Two");
  ASSERT_TRUE(workshop.model.request(0));
  {
    const auto elsewhere = FileClaim::take(second.session_path, 0s, CancelToken::none()).value();
    sessions.find(first.session_id)->run_command({{"type", "abort"}}).value();
    // Waited for inside the block, since the claim has to last until the second one's turn has
    // come.
    EXPECT_EQ(end_of(second).error, "This session is open in another corvid");
  }
  EXPECT_FALSE(sessions.find(second.session_id)->busy());
}

TEST_F(SubagentsTest, WaitInLineAndEndWithOneStop) {
  subagents.set_max_concurrent(1);
  workshop.script.set_last_answer(ModelReply{{Silence{}}});
  const auto agent = backend();
  const SubagentRecord first = start("One"), second = start("Two");
  ASSERT_TRUE(workshop.model.request(0));
  EXPECT_EQ(subagents.find(first.session_id)->status, SubagentStatus::running);
  EXPECT_EQ(subagents.find(second.session_id)->status, SubagentStatus::queued);
  EXPECT_THAT(subagents.parents_at_work(), ElementsAre("s"));

  // The parent itself has nothing to stop.
  EXPECT_TRUE(agent->abort());
  EXPECT_EQ(end_of(first).status, SubagentStatus::aborted);
  EXPECT_EQ(end_of(second).status, SubagentStatus::aborted);
  // The queued one was stopped before it could ask the model anything.
  EXPECT_EQ(workshop.model.request_count(), 1);
  EXPECT_FALSE(agent->abort());
}

// An agent asks for many at once, and somebody stops it in the middle.
TEST_F(SubagentsTest, DontStartForARunThatWasStopped) {
  const SessionPlace place = parent();
  const CancelToken stopped;
  // Cancelled before start() is called, which must then fail and leave no parent listed as at
  // work.
  stopped.cancel();
  EXPECT_FALSE(subagents.start({.parent = place, .task = "Look"}, stopped));
  EXPECT_THAT(subagents.parents_at_work(), ElementsAre());
}

TEST_F(SubagentsTest, GetOnlyTheToolsOfTheirKind) {
  workshop.script.set_last_answer(ModelReply{{Say{"Read."}}});
  const auto record =
      subagents.start({.parent = parent(), .profile = "explore", .task = "Look"}, CancelToken::none())
          .value();
  EXPECT_EQ(end_of(record).description, "Explore");
  std::vector<std::string> names;
  const Json body = request(0);
  for (const Json& tool : body.at("tools").get_array())
    names.emplace_back(member_or_null(tool, "function").is_null()
                           ? text_member(tool, "name").value()
                           : text_member(tool.at("function"), "name").value());
  EXPECT_THAT(names, testing::UnorderedElementsAre("read", "grep", "find", "ls"));
}

TEST_F(SubagentsTest, AreOfferedByKindAndWorkWithTheModelOfTheConversation) {
  // "other" is added to the models, while the default becomes "a-model". So a request for "other"
  // shows that the set_model command below has been followed.
  const std::string models = read_file((paths.agent_dir + "/models.json")).value();
  ASSERT_TRUE(write_file((paths.agent_dir + "/models.json"),
                         replace_all(models, R"("models": [)", R"("models": [{"id": "other"}, )")));
  ASSERT_TRUE(write_file(paths.agent_dir + "/settings.json",
                         R"({"defaultProvider": "scripted", "defaultModel": "a-model"})"));
  const auto add_kind = [&](const std::string& name, std::string_view members) {
    ASSERT_TRUE(
        write_file(paths.agent_dir + "/agents/" + name + ".md", fmt::format("---\n{}\n---\nWork.", members)));
  };
  // As other programs write them.
  add_kind("reviewer", "description: Reviews code\ntools: Read, Grep, Glob");
  add_kind("sleeper", "description: Sleeps\nenabled: false");
  workshop.script.set_last_answer(ModelReply{{Say{"Fine."}}});
  (void)backend();
  command({{"type", "set_model"}, {"provider", "scripted"}, {"modelId", "other"}});
  auto page = sessions.events("s")->subscribe();
  command({{"type", "prompt"}, {"message", "Hello"}});
  wait_for_event(page, "prompt_done");
  // Request 0 is the parent's own, and its system text lists the kinds that can be started. The
  // text is JSON, so a newline in it is looked for as a backslash and an n.
  const std::string system = write_json(request(0).at("system"));
  EXPECT_THAT(system, HasSubstr("- reviewer: Reviews code\\n"));
  EXPECT_THAT(system, testing::Not(HasSubstr("sleeper")));

  // The model named here doesn't exist. The start still succeeds, and the subagent works with the
  // model of the conversation.
  end_of(subagents
             .start({.parent = parent(), .profile = "reviewer", .task = "Look", .model = "no/such"},
                    CancelToken::none())
             .value());
  const Json asked = request(1);
  EXPECT_EQ(asked.at("model"), "other");
  EXPECT_EQ(asked.at("tools").as_array().size(), 2u);
}

// Whoever goes on there later speaks to the same kind of agent.
TEST_F(SubagentsTest, KeepTheirInstructionsWhenTheyHaveSlept) {
  ASSERT_TRUE(write_file(paths.agent_dir + "/agents/bird.md", "---\nmcp: on\ntools: read, ls\n---\nSing."));
  workshop.script.set_last_answer(ModelReply{{Say{"Tweet."}}});
  const auto record = end_of(
      subagents.start({.parent = parent(), .profile = "bird", .task = "Look"}, CancelToken::none()).value());
  const Json before = request(0);
  // Removed, so that open() has to bring the session back from what was stored. The prompt below
  // names no profile either.
  sessions.remove(record.session_id);
  const auto awake = sessions.open(record.session_id).value();
  awake->run_command({{"type", "prompt"}, {"message", "Again"}}).value();
  const Json after = request(1);
  // Without this, two requests that both lack the instructions would pass as equal.
  EXPECT_THAT(write_json(before.at("system")), HasSubstr("Sing."));
  EXPECT_EQ(after.at("system"), before.at("system"));
  EXPECT_EQ(after.at("tools"), before.at("tools"));
}

TEST_F(SubagentsTest, AnswerTheCallsThatAskedForThem) {
  const auto task = [](std::string id, std::string profile) {
    return Call{
        .name = "subagent",
        .arguments = write_json({{"prompt", "Look"}, {"description", "a look"}, {"subagent_type", profile}}),
        .id = std::move(id)};
  };
  // Both calls come in one reply. Request 0 is the parent's, request 1 the explorer's, and request
  // 2 the parent's again with both results; the unknown profile asks the model nothing.
  workshop.script.add(ModelReply{{task("one", "explore"), task("two", "nobody")}});
  workshop.script.set_last_answer(ModelReply{{Say{"Found it."}}});
  (void)backend();
  auto page = sessions.events("s")->subscribe();
  command({{"type", "prompt"}, {"message", "Have somebody look"}});
  wait_for_event(page, "prompt_done");
  const std::string last = write_json(request(2).at("messages"));
  EXPECT_THAT(last, HasSubstr(" completed.\\n\\nFound it."));
  EXPECT_THAT(last, HasSubstr("Agent profile not found: nobody"));
}

// Or the model would wait for their answers when it goes on.
TEST_F(SubagentsTest, AreNotSaidToWorkOnAfterAStop) {
  // The call doesn't ask for the background, so the parent's turn waits for the subagent, whose
  // request 1 gets silence.
  workshop.script.add(ModelReply{{Call{
      .name = "subagent", .arguments = R"({"prompt": "Look", "description": "a look"})", .id = "one"}}});
  workshop.script.set_last_answer(ModelReply{{Silence{}}});
  const auto agent = backend();
  auto page = sessions.events("s")->subscribe();
  command({{"type", "prompt"}, {"message", "Have somebody look"}});
  ASSERT_TRUE(workshop.model.request(1));
  EXPECT_TRUE(agent->abort());
  wait_for_event(page, "prompt_done");
  // The stopped call has to be answered in the parent's file, and the answer has to say that it
  // was aborted.
  EXPECT_THAT(read_file(parent().file).value(), HasSubstr(" aborted: "));
}

TEST_F(SubagentsTest, AreStoppedWhenTheyGoOnBeyondTheirLimit) {
  ASSERT_TRUE(write_file(paths.agent_dir + "/agents/short.md", "---\nmax_turns: 1\n---\n"));
  // Every reply calls a tool, so the agent doesn't finish by itself. With a limit of 1, request 0
  // is its allowed turn, request 1 carries the warning, and another call there ends it without a
  // third request.
  workshop.script.set_last_answer(ModelReply{{Call{.name = "ls", .arguments = "{}"}}});
  const auto record =
      subagents.start({.parent = parent(), .profile = "short", .task = "Look"}, CancelToken::none()).value();
  EXPECT_EQ(end_of(record).error, "Subagent reached its turn limit (1) without completing the task.");
  EXPECT_THAT(write_json(request(1).at("messages")), HasSubstr("You have reached your turn limit."));
  EXPECT_EQ(workshop.model.request_count(), 2);
}

TEST(SubagentSlots, GoToWhoHasWaitedLongest) {
  SubagentSlots slots(1);
  ASSERT_TRUE(slots.take("a", CancelToken::none()));
  // The limit counts for each name: "b" gets a slot although "a" has used up its own.
  ASSERT_TRUE(slots.take("b", CancelToken::none()));
  const CancelToken stop;
  std::atomic<int> got = 0;
  TaskGroup waiting;
  (void)waiting.start("stopped", [&] { got += slots.take("a", stop) ? 100 : 0; });
  stop.cancel();
  waiting.wait();
  (void)waiting.start("waits", [&] { got += slots.take("a", CancelToken::none()) ? 1 : 0; });
  // The slot must go to the one still waiting, which adds 1; the stopped one would add 100. If
  // that one had kept its place in line, the wait below might not end.
  slots.give_back("a");
  waiting.wait();
  EXPECT_EQ(got, 1);
}

}  // namespace
}  // namespace corvid::test
