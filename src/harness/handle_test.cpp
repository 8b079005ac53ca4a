#include "harness/handle.h"

#include "base/queue.h"
#include "base/task.h"
#include "harness/harness_fixture.h"

namespace corvid {
namespace {

using testing::ElementsAre;

TEST(HarnessHandle, QueuesOutliveTheirHarness) {
  HarnessFixture test;
  ASSERT_TRUE(test.harness.steer(user("one")));
  const std::string withdrawn = test.harness.steer(user("two")).value();
  ASSERT_TRUE(test.harness.follow_up(user("three")));
  ASSERT_TRUE(test.harness.queue_for_next_run(user("four")));
  EXPECT_EQ(test.harness.cancel_queued_message(withdrawn), true);
  EXPECT_EQ(test.harness.cancel_queued_message(withdrawn), false);

  test.harness = test.create();
  const QueuedTexts waiting = test.harness.queued_messages().value();
  EXPECT_THAT(waiting.steering, ElementsAre("one"));
  EXPECT_THAT(waiting.follow_up, ElementsAre("three"));
  test.script({say("a"), say("b")});
  EXPECT_EQ(test.harness.run_queued_messages().value().end, RunEnd::completed);
  EXPECT_EQ(test.conversation(), "four one a three b");

  // What was delivered or cleared doesn't come back.
  ASSERT_TRUE(test.harness.follow_up(user("five")));
  EXPECT_THAT(test.harness.clear_queue().value().follow_up, ElementsAre("five"));
  test.harness = test.create();
  EXPECT_EQ(test.harness.run_queued_messages().value().end, RunEnd::nothing_to_do);
}

TEST(HarnessHandle, KeepsReportsWhenPeopleTakeTheirWordsBack) {
  HarnessFixture test;
  ASSERT_TRUE(test.harness.steer(std::make_shared<const AgentMessage>(CustomMessage{})));
  ASSERT_TRUE(test.harness.steer(user("mine")));
  EXPECT_THAT(test.harness.clear_queue()->steering, ElementsAre("mine"));
  EXPECT_THAT(test.harness.queued_messages()->steering, ElementsAre(""));
}

TEST(HarnessHandle, WhatComesAsItClosesWaitsForTheNext) {
  HarnessFixture test, next;
  ASSERT_TRUE(test.harness.steer(user("one")));
  test.harness.close();
  EXPECT_FALSE(test.harness.prompt("two"));
  next.harness.take_over_queues(test.harness);
  const QueuedTexts waiting = next.harness.queued_messages().value();
  EXPECT_THAT(waiting.steering, ElementsAre("one"));
  EXPECT_THAT(waiting.follow_up, ElementsAre("two"));
}

TEST(HarnessHandle, DeliversAMessageAsThingsStand) {
  HarnessFixture test;
  EXPECT_EQ(test.harness.submit_message(user("note"), {.start_run = false}).value().end, RunEnd::appended);
  EXPECT_EQ(test.harness.submit_message(user("next"), {.queue = QueueKind::next_run}).value().end,
            RunEnd::queued);
  test.script({call_tool("1"), say("a"), say("b")});
  std::vector<RunEnd> during;
  test.on_event = [&](const AgentEvent& event) {
    if (event.type() != "tool_execution_start") return;
    during = {test.harness.submit_message(user("steered"), {.queue = QueueKind::steer}).value().end,
              test.harness.submit_message(user("later"), {}).value().end,
              test.harness.submit_message(user("aside"), {.start_run = false}).value().end};
  };
  EXPECT_EQ(test.harness.submit_message(user("go"), {}).value().end, RunEnd::completed);
  EXPECT_THAT(during, testing::Each(RunEnd::queued));
  EXPECT_EQ(test.conversation(), "note next go !1 =1 steered aside a later b");
}

TEST(HarnessHandle, AMessageThatCantBeStoredIsGivenBack) {
  HarnessFixture test;
  test.writer = [](const SessionEntry&) { return fail("No space left on device"); };
  EXPECT_EQ(test.harness.append_message(user("note")).error().message, "No space left on device");
  const auto warnings = test.harness.take_warnings();
  ASSERT_EQ(warnings.size(), 1u);
  EXPECT_EQ(in_short({warnings[0].unsent}), "note");
  EXPECT_TRUE(test.harness.take_warnings().empty());
}

TEST(HarnessHandle, GoesBackAndBeginsAnew) {
  HarnessFixture test;
  test.script({say("a"), say("b"), say("c")});
  ASSERT_TRUE(test.harness.prompt("one"));
  const auto leaf = test.session->lane_leaf().value();
  ASSERT_TRUE(test.harness.prompt("two"));
  ASSERT_TRUE(test.harness.navigate_tree(*leaf));
  EXPECT_EQ(test.conversation(), "one a");
  ASSERT_TRUE(test.harness.navigate_tree(""));
  // What a run still stores belongs where it began.
  test.on_event = [&](const AgentEvent&) { EXPECT_FALSE(test.harness.navigate_tree(*leaf)); };
  ASSERT_TRUE(test.harness.prompt("three"));
  EXPECT_EQ(test.conversation(), "three c");
  EXPECT_FALSE(test.harness.navigate_tree("unknown"));
}

TEST(HarnessHandle, APromptWaitsForTheEndOfACompaction) {
  HarnessFixture test;
  const auto harness =
      std::make_shared<AgentHarness>(test.session, test.harness.settings().value(),
                                     MessageQueues::restore(test.session, {}).value(), HarnessSinks());
  test.script({say("a")});
  auto compaction = harness->begin_operation(OperationKind::compaction, harness->lock_admission());
  ASSERT_TRUE(compaction);
  OneShot<bool> about_to_ask;
  TaskGroup group;
  (void)group.start("prompt", [&] {
    about_to_ask.set(true);
    EXPECT_EQ(HarnessHandle(harness).prompt("hi").value().end, RunEnd::completed);
  });
  about_to_ask.wait();
  for (int i = 0; i < 100; ++i) std::this_thread::yield();
  ASSERT_TRUE(test.session->append_entry({"summary", MessageEntry{user("summary")}}));
  compaction->end();
  group.wait();
  EXPECT_EQ(test.conversation(), "summary hi a");
}

TEST(HarnessHandle, ClosingEndsTheRunAndRefusesAllThatFollows) {
  HarnessFixture test;
  OneShot<bool> working;
  test.harness = test.create([&](const CancelToken& cancel) {
    working.set(true);
    cancel.sleep_for(std::chrono::hours(1));
  });
  test.script({call_tool("1"), say("never")});
  TaskGroup group;
  (void)group.start("prompt", [&] { EXPECT_EQ(test.harness.prompt("hi").value().end, RunEnd::aborted); });
  working.wait();
  EXPECT_EQ(test.harness.prompt("too").error().message, "Lane main already has an active run operation");
  test.harness.close();
  EXPECT_EQ(test.conversation(), "hi !1 =1");
  const std::string closed = "AgentHarness was closed";
  EXPECT_EQ(test.harness.prompt("hi").error().message, closed);
  EXPECT_EQ(test.harness.steer(user("hi")).error().message, closed);
  EXPECT_EQ(test.harness.append_message(user("hi")).error().message, closed);
  EXPECT_EQ(test.harness.abort().error().message, closed);
}

}  // namespace
}  // namespace corvid
