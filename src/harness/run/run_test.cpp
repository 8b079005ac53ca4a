/*
 * Drives a harness with scripted replies and checks what a run returns, stores and leaves behind.
 * Each test builds a HarnessFixture, hands it replies with script(), starts runs by prompt() or
 * run_queued_messages(), and reads the stored conversation in a short notation where !1 is a call
 * and =1 its result. Through on_event and writer a test steps into a run that is under way, to
 * abort it, queue a message or refuse a write. Two tests repeat one run with the disturbance moved
 * on by one place each time; the last has three senders race the thread that drives the runs.
 */
#include "harness/run/run.h"

#include <random>

#include "base/queue.h"
#include "base/task.h"
#include "harness/harness_fixture.h"

namespace corvid {
namespace {

using testing::AnyOf, testing::EndsWith;

TEST(Run, APromptGetsItsAnswerAndBothAreStored) {
  HarnessFixture test;
  std::vector<std::string> shown;
  test.on_event = [&](const AgentEvent& event) {
    // Whatever is said to be finished is stored by then.
    if (const auto* end = std::get_if<MessageEndEvent>(&event)) {
      EXPECT_EQ(test.session->list_entries({.limit = 1}).value()[0]->as<MessageEntry>()->message,
                end->message);
      shown.push_back(in_short({end->message}));
    }
  };
  test.script({call_tool("1"), say("done")});
  const auto outcome = test.harness.prompt("hi");
  ASSERT_TRUE(outcome);
  EXPECT_EQ(outcome->end, RunEnd::completed);
  EXPECT_EQ(in_short({outcome->reply}), "done");
  EXPECT_EQ(test.conversation(), "hi !1 =1 done");
  EXPECT_THAT(shown, testing::ElementsAre("hi", "!1", "=1", "done"));

  // One prompt is one operation, even though it took two turns. The id of its record is the key
  // for both the frames and the result below.
  const auto started = test.session->list_records({.type = RecordType::operation_started}).value();
  ASSERT_EQ(started.size(), 1u);
  EXPECT_EQ(test.session->open_operation(), nullptr);
  // The frames of a reply are retired once its entry is stored, so a finished run leaves no stream
  // behind.
  EXPECT_TRUE(test.session->frame_streams(started[0]->id).empty());
  const auto result = test.harness.run_result(started[0]->id);
  EXPECT_EQ(in_short({result.value()->reply}), "done");
  EXPECT_EQ(test.provider->cache_keys()[0], "s");
}

TEST(Run, TellsWhyItFailed) {
  HarnessFixture test;
  // A reply that failed is still an outcome: prompt() returns a value, and the reason is in its
  // error field.
  test.script({{.stop_reason = StopReason::error, .error_message = "overheated"}});
  const auto outcome = test.harness.prompt("hi").value();
  EXPECT_EQ(outcome.end, RunEnd::failed);
  EXPECT_EQ(outcome.error->message, "overheated");

  ASSERT_TRUE(test.harness.change_settings([](auto& settings) { settings.model.provider = "gone"; }));
  EXPECT_EQ(test.harness.prompt("hi").value().error->message, "No provider registered for 'gone'");
  ASSERT_TRUE(test.harness.change_settings([](auto& settings) { settings.providers.clear(); }));
  EXPECT_EQ(test.harness.prompt("hi").value().error->code, "no_provider");
}

TEST(Run, StopsAtItsCeilingAndSaysSo) {
  HarnessFixture test;
  ASSERT_TRUE(test.harness.change_settings([](auto& settings) { settings.max_turns_per_run = 2; }));
  // The limit of 2 lets the first run use two replies; the third call and "done" are left for the
  // next prompt.
  test.script({call_tool("1"), call_tool("2"), call_tool("3"), say("done")});
  EXPECT_EQ(test.harness.prompt("hi").value().end, RunEnd::completed);
  EXPECT_EQ(test.conversation(), "hi !1 =1 !2 =2 *custom");

  // Who is done with the last turn wasn't stopped.
  test.harness.prompt("on").value();
  // This run takes two turns as well, but the second ends with an answer, so no custom message
  // follows.
  EXPECT_THAT(test.conversation(), EndsWith("on !3 =3 done"));

  // Nor was it the limit when somebody did it.
  ASSERT_TRUE(test.harness.change_settings([](auto& settings) { settings.max_turns_per_run = 1; }));
  test.script({call_tool("4")});
  // The abort comes at the end of the only turn allowed, when the limit is reached too. The abort
  // has to win: no custom message after =4.
  test.on_event = [&](const AgentEvent& event) {
    if (event.type() == "turn_end") {
      EXPECT_TRUE(test.harness.abort());
    }
  };
  EXPECT_EQ(test.harness.prompt("more").value().end, RunEnd::aborted);
  EXPECT_THAT(test.conversation(), EndsWith("more !4 =4"));
}

// Whichever write fails: the caller learns why, and the next prompt is answered.
TEST(Run, GoesOnAfterAnyRefusedWrite) {
  // Has to match the run: with a larger number the last rounds would refuse nothing and find told
  // empty, with a smaller one the last writes would go untested.
  constexpr int writes = 7;  // of the run below
  for (int refused = 1; refused <= writes; ++refused) {
    SCOPED_TRACE(refused);
    HarnessFixture test;
    test.script({call_tool("1"), say("a"), say("b"), say("c")});
    ASSERT_TRUE(test.harness.queue_for_next_run(user("queued")));
    int count = 0;
    test.writer = [&](const SessionEntry&) -> Result<> {
      // Refuses just the one write. The count runs on past it, so what the same harness writes
      // afterwards succeeds.
      if (++count == refused) return fail("No space left on device");
      return {};
    };
    test.on_event = [&](const AgentEvent& event) {
      if (event.type() == "tool_execution_start") (void)test.harness.follow_up(user("later"));
    };
    const auto outcome = test.harness.prompt("hi");
    // The reason may arrive as the error of prompt() or as a warning. Both are joined, so the
    // comparison also fails when it is told twice.
    std::string told = outcome ? "" : outcome.error().message;
    for (const HarnessWarning& warning : test.harness.take_warnings()) told += warning.message;
    EXPECT_EQ(told, "No space left on device");
    EXPECT_EQ(test.harness.active_operation(), std::nullopt);

    test.script({say("d"), say("e"), say("f")});
    const auto next = test.harness.prompt("again");
    ASSERT_TRUE(next) << next.error().message;
    EXPECT_EQ(next->end, RunEnd::completed);
    while (test.harness.run_queued_messages().value().end != RunEnd::nothing_to_do) continue;
    // Nothing that was queued is lost or stored twice.
    const std::string conversation = test.conversation();
    for (const std::string message : {"queued", "later", "again"}) {
      // find and rfind agree when the text occurs exactly once, but also when it is missing, so
      // that case is ruled out first.
      EXPECT_NE(conversation.find(message), std::string::npos) << conversation;
      EXPECT_EQ(conversation.find(message), conversation.rfind(message)) << conversation;
    }
  }
}

// Stopped at any event: the run ends as aborted, and the next prompt starts at once.
TEST(Run, StopsWhereverItStands) {
  size_t stop_at = 0;
  // Aborts at event 0, then at event 1, and so on, until a run ends before the chosen event. A run
  // of 20 events is stopped in rounds 0 to 19 and goes through undisturbed in round 20, which ends
  // the loop.
  for (bool reached = true; reached; ++stop_at) {
    SCOPED_TRACE(stop_at);
    reached = false;
    HarnessFixture test;
    test.harness =
        test.create([](const CancelToken& cancel) { cancel.sleep_for(std::chrono::milliseconds(1)); });
    test.script({call_tool("1"), say("done")});
    size_t events = 0;
    test.on_event = [&](const AgentEvent&) {
      if (events++ != stop_at) return;
      reached = true;
      ASSERT_TRUE(test.harness.steer(user("wait")));
      ASSERT_TRUE(test.harness.abort());
    };
    const auto outcome = test.harness.prompt("hi");
    ASSERT_TRUE(outcome) << outcome.error().message;
    // Completed is right for the last round, which has no abort, and for an abort that comes when
    // the run has nothing left to stop.
    EXPECT_THAT(outcome->end, AnyOf(RunEnd::aborted, RunEnd::completed));
    // Without this the next prompt would go on counting: in the last round its first event has
    // just the number stop_at and would abort it.
    test.on_event = [](const AgentEvent&) {};
    EXPECT_EQ(test.session->open_operation(), nullptr);
    // A message sent just before the abort stays in its queue.
    EXPECT_EQ(test.harness.queued_messages().value().steering.size(), reached ? 1u : 0u);
    EXPECT_TRUE(test.harness.prompt("next"));
  }
  // The loop adds one more after the undisturbed round, so this asks for a run of at least 15
  // events.
  EXPECT_GT(stop_at, 15u);
}

// Messages come at random moments of runs that follow each other. Each is stored once, and those of one
// queue in the order in which they were sent.
TEST(Run, LosesNoMessageAndKeepsTheirOrder) {
  constexpr int messages = 100;
  HarnessFixture test;
  // Every third reply calls a tool, so runs have turns in which steering can arrive. One answer
  // for each of the 300 messages would take 450 replies, so 500 leave some over.
  for (int i = 0; i < 5 * messages; ++i) test.script({i % 3 ? say("reply") : call_tool(std::to_string(i))});
  std::atomic<int> senders = 3;
  TaskGroup group;
  const auto send = [&](const char* name, auto deliver) {
    (void)group.start("sender", [&, name, deliver] {
      // The three names begin with different letters, which gives each sender its own sequence of
      // pauses.
      std::minstd_rand random(name[0]);
      for (int i = 0; i < messages; ++i) {
        EXPECT_TRUE(deliver(user(fmt::format("{}{}", name, i))));
        for (auto spins = random() % 64; spins > 0; --spins) std::this_thread::yield();
      }
      --senders;
    });
  };
  send("steer", [&](SharedMessage message) { return test.harness.steer(std::move(message)); });
  send("follow", [&](SharedMessage message) { return test.harness.follow_up(std::move(message)); });
  send("context", [&](SharedMessage message) { return test.harness.append_message(std::move(message)); });
  // As whoever drives a harness does: one more look after the end of the last run.
  for (bool last_look = false; !last_look;) {
    // Read before the queues are emptied, not after: a message delivered between the last empty
    // look and the end of its sender would otherwise be left behind.
    last_look = senders == 0;
    while (true) {
      const auto outcome = test.harness.run_queued_messages();
      ASSERT_TRUE(outcome) << outcome.error().message;
      if (outcome->end == RunEnd::nothing_to_do) break;
      EXPECT_EQ(outcome->end, RunEnd::completed);
    }
  }
  std::map<std::string, int> next;
  const auto entries = test.session->list_branch_entries({.forward = true}).value();
  for (const SharedEntry& entry : entries) {
    const auto* said = entry->message<UserMessage>();
    if (!said) continue;
    const std::string text = std::get<SharedText>(said->content).str();
    const size_t digits = text.find_first_of("0123456789");
    // "steer17" is split into "steer" and 17, and 17 must be the count of steer messages seen so
    // far. A gap, a repeat or a swap shows up here.
    EXPECT_EQ(std::stoi(text.substr(digits)), next[text.substr(0, digits)]++) << text;
  }
  // Messages missing at the end of a sequence leave no gap for the loop to notice; the totals
  // reveal them.
  EXPECT_EQ(next,
            (std::map<std::string, int>{{"context", messages}, {"follow", messages}, {"steer", messages}}));
}

}  // namespace
}  // namespace corvid
