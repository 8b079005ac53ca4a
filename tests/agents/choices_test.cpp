// What people choose holds for all that they say next.
#include "agents/fixture.h"
#include "core/agent/fork.h"
#include "harness/session/messages.h"

namespace corvid::test {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

// The first request hangs at the gate while a model, a level and a tool are chosen. Its answer
// then calls a tool, so the same run makes a second request, which takes the steering message
// along. That request and those after each road must show all three choices.
TEST_F(AgentsTest, HoldToWhatWasChosenWhileTheyWorked) {
  // Gives the scripted provider a second model, one that reasons, so that the thinking level shows
  // in its requests.
  write_file(paths.agent_dir + "/models.json", fmt::format(R"({{"providers": {{"scripted": {{"baseUrl": "{}",
      "api": "anthropic-messages", "apiKey": "k", "models": [{{"id": "a-model"}},
      {{"id": "b-model", "reasoning": true, "maxTokens": 64000}}]}}}}}})",
                                                           workshop.model.url("")))
      .value();
  const Gate gate;
  workshop.script.add(ModelReply{{gate, Call{"ls", "{}"}}});
  workshop.script.set_last_answer(ModelReply{{Say{"Yes."}}});
  const auto agent = backend();
  std::string session = "s";
  // Opens the session by its current name each time. Thus a session that was put to sleep wakes
  // up, and after the last road the commands go to the copy.
  const auto tell = [&](JsonObject command) { sessions.open(session).value()->run_command(command).value(); };
  auto page = sessions.events("s")->subscribe();
  tell(prompt("Look.").get_object());
  // The run has to be waiting for the model before anything is chosen, or the first request might
  // already carry the choices.
  ASSERT_TRUE(workshop.model.request(0));
  tell({{"type", "set_model"}, {"provider", "scripted"}, {"modelId", "b-model"}});
  tell({{"type", "set_thinking_level"}, {"level", "low"}});
  tell({{"type", "set_tools"}, {"toolNames", {"read"}}});
  tell(prompt("Run nothing.", "steer").get_object());
  gate.open();
  wait_for_event(page, "prompt_done");

  // The roads build on each other and run in this order. The copy comes last because it changes
  // which session tell() talks to.
  const struct {
    const char* name;
    std::function<void()> go;
  } roads[] = {
      {"to the waiting message", [] {}},
      {"to another branch", [&] { tell({{"type", "navigate_tree"}, {"targetId", ""}}); }},
      {"through a sleep", [&] { EXPECT_THAT(sessions.remove_idle(1ns), ElementsAre("s")); }},
      {"into a copy",
       [&] { session = fork_session_at_entry(paths.sessions_dir, agent->place().file, {}).value(); }},
  };
  for (const auto& [name, go] : roads) {
    SCOPED_TRACE(name);
    go();
    // The first road needs no prompt: the steering message has already been answered by the run
    // above.
    if (name != roads[0].name) {
      auto events = sessions.events(sessions.open(session).value()->place().id)->subscribe();
      tell(prompt("And now?").get_object());
      wait_for_event(events, "prompt_done");
    }
    const Json asked = request(workshop.model.request_count() - 1);
    EXPECT_EQ(asked.at("model"), "b-model");
    // The level "low" reaches the model as a budget of 2048 tokens, and the one tool counted below
    // is "read".
    EXPECT_EQ(asked.at("thinking").at("budget_tokens"), 2048);
    EXPECT_EQ(asked.at("tools").get_array().size(), 1);
  }
  // The copy is run by the same kind of backend as the session it was made from.
  EXPECT_EQ(sessions.backend_kind(session), AgentBackendKind::quick);
}

TEST_F(AgentsTest, AnswerWhatIsToFollowWithWhatWasChosenMeanwhile) {
  const Gate gate;
  // This answer calls no tool, so the run would end here if the follow-up didn't lead to a second
  // request. That one must offer the single tool chosen while the first was under way.
  workshop.script.add(ModelReply{{gate, Say{"Done."}}});
  workshop.script.set_last_answer(ModelReply{{Say{"Yes."}}});
  const auto agent = backend();
  auto page = sessions.events("s")->subscribe();
  command(prompt("Look.").get_object());
  ASSERT_TRUE(workshop.model.request(0));
  command({{"type", "set_tools"}, {"toolNames", {"read"}}});
  command(prompt("And then?", "followUp").get_object());
  gate.open();
  wait_for_event(page, "prompt_done");
  EXPECT_EQ(request(1).at("tools").get_array().size(), 1);
}

TEST_F(AgentsTest, KeepALevelWhereAnotherModelIsChosen) {
  const auto agent = backend();
  command({{"type", "set_thinking_level"}, {"level", "high"}});
  command({{"type", "navigate_tree"}, {"targetId", ""}});
  command({{"type", "set_model"}, {"provider", "scripted"}, {"modelId", "a-model"}});
  // Closes the live session, so the level that get_state reports has to come from what was stored.
  sessions.remove("s");
  EXPECT_EQ(command({{"type", "get_state"}}).at("thinkingLevel"), "high");
}

// Ten photos take seconds, and nobody who wants to stop the agent should wait for them.
TEST_F(AgentsTest, StopWhileImagesAreMadeSmaller) {
  // The model never answers, which keeps the run going until it is aborted.
  workshop.script.set_last_answer(ModelReply{{Silence{}}});
  const auto agent = backend();
  // Two signals for one use each: "reached" tells that the images are being worked on, "stopped"
  // lets that work end. The function below ignores the token it is given, so the abort can't count
  // on its help.
  const CancelToken reached, stopped;
  const auto fit = [&](std::vector<Content> content, const CancelToken&) -> Result<std::vector<Content>> {
    reached.cancel();
    stopped.wait();
    return content;
  };
  ASSERT_TRUE(
      agent->harness().change_settings([&](HarnessSettings& settings) { settings.fit_images = fit; }));
  command({{"type", "prompt"}, {"message", "Go"}});
  ASSERT_TRUE(workshop.model.request(0));
  auto page = sessions.events("s")->subscribe();
  // The prompt blocks while its image is made smaller, so it needs a thread of its own.
  TaskGroup people;
  (void)people.start("photos", [&] {
    EXPECT_TRUE(agent->prompt("Photos", {{.data = "", .mime_type = "image/png"}}, QueueKind::steer).value());
  });
  reached.wait();
  // Both the abort and the end of the run must come while the image is still being worked on.
  // Releasing it first would prove nothing.
  EXPECT_TRUE(agent->abort());
  wait_for_event(page, "prompt_done");
  stopped.cancel();
  // The other thread uses variables of this test by reference, and must be done before they go.
  // Only then is it certain, too, that the message has arrived.
  people.wait();
  EXPECT_FALSE(agent->busy());
  // The message that came through after the abort waits in the queue and starts no run by itself.
  EXPECT_THAT(agent->harness().queued_messages()->steering, testing::ElementsAre("Photos"));
}

TEST_F(AgentsTest, TakeTurnsWithAnotherProgram) {
  workshop.script.set_last_answer(ModelReply{{Say{"Yes."}}});
  const auto agent = backend();
  // A second set of live sessions over the same folders acts as the other program.
  LiveSessions there{paths, roots, {}};
  const auto say = [](LiveSessions& program, std::string_view text) {
    return program.open("s").value()->run_command(prompt(text));
  };
  for (const auto& [program, text] :
       {std::pair(&sessions, "One."), {&there, "Two."}, {&sessions, "Three."}}) {
    const auto events = program->events("s");
    auto page = events->subscribe();
    EXPECT_TRUE(say(*program, text));
    wait_for_event(page, "prompt_done");
  }
  // The third request comes from the first program again. It contains "Two." only if that program
  // read what the other had added to the session meanwhile.
  EXPECT_THAT(write_json(request(2).at("messages")), HasSubstr("Two."));

  // Keeps the second program in the middle of a run, during which the first is refused. Between
  // runs, as above, either may go on.
  workshop.script.add(ModelReply{{Silence{}}});
  EXPECT_TRUE(say(there, "Wait."));
  ASSERT_TRUE(workshop.model.request(3));
  EXPECT_EQ(say(sessions, "And now?").error().message, "This session is open in another corvid");
}

TEST_F(AgentsTest, ReadAReportThatCameBeforeTheirStop) {
  workshop.script.add(ModelReply{{Silence{}}});
  workshop.script.set_last_answer(ModelReply{{Say{"Yes."}}});
  const auto agent = backend();
  const auto events = sessions.events("s");
  auto page = events->subscribe();
  command(prompt("Wait.").get_object());
  ASSERT_TRUE(workshop.model.request(0));
  const CustomMessage report{.role = std::string(custom_role::subagent_notification),
                             .content = {TextContent{.text = "It is found."}}};
  // The run is waiting for a model that stays silent, so the report can only be queued, and the
  // abort comes before any request could take it along.
  agent->deliver(std::make_shared<const AgentMessage>(report), {.queue = QueueKind::steer}).value();
  command({{"type", "abort"}});
  wait_for_event(page, "prompt_done");
  // An idle time of one nanosecond has passed for any session at rest, so this puts it to sleep.
  // The report must outlast that and be in the next request.
  EXPECT_THAT(sessions.remove_idle(1ns), ElementsAre("s"));

  command(prompt("And?").get_object());
  wait_for_event(page, "prompt_done");
  EXPECT_THAT(write_json(request(1).at("messages")), HasSubstr("It is found."));
}

}  // namespace
}  // namespace corvid::test
