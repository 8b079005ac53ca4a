/*
 * Checks recovery by letting the fixture's writer refuse chosen entries, which cuts a run off
 * where the test wants it. The expected conversation then shows what was salvaged and in which
 * order.
 */
#include "harness/journal/recovery.h"

#include "harness/harness_fixture.h"

namespace corvid {
namespace {

TEST(Recovery, KeepsAReplyThatCouldNotBeStored) {
  HarnessFixture test;
  int entries = 0;
  test.writer = [&](const SessionEntry&) -> Result<> {
    // Entry 1 is the prompt "hi" and entry 2 the reply, so the reply is streamed but not stored.
    // Later writes succeed.
    if (++entries == 2) return fail("No space left on device");
    return {};
  };
  AssistantMessage reply = call_tool("1");
  reply.content.insert(reply.content.begin(), TextContent{.text = "half"});
  test.script({reply, say("next")});
  EXPECT_FALSE(test.harness.prompt("hi"));
  EXPECT_EQ(test.harness.prompt("again").value().end, RunEnd::completed);
  EXPECT_EQ(test.conversation(), "hi half!1 =1 again next");

  const auto path = test.session->list_branch_entries({.forward = true}).value();
  const auto* salvaged = path[1]->message<AssistantMessage>();
  EXPECT_EQ(salvaged->stop_reason, StopReason::error);
  EXPECT_TRUE(salvaged->error_message->starts_with("Assistant request was interrupted."));
  EXPECT_TRUE(path[2]->message<ToolResultMessage>()->is_error);
  const auto finished = test.session->list_records({.type = RecordType::operation_finished}).value();
  // Of the two runs only the first was interrupted, so the record at the back has to be its own.
  EXPECT_EQ(finished.back()->as<OperationFinished>()->error->code, "interrupted");
}

// The session outlives its harnesses here; each run is cut off when its tool has answered.
TEST(Recovery, GoesOnWithAnInterruptedRunThreeTimes) {
  HarnessFixture test;
  bool refuse_results = true;
  test.writer = [&](const SessionEntry& entry) -> Result<> {
    const auto* result = entry.message<ToolResultMessage>();
    // Only a real result is refused. The error result that recovery puts in its place gets
    // through, so each new harness finds a branch that ends in a tool result and can go on.
    if (refuse_results && result && !result->is_error) return fail("No space left on device");
    return {};
  };
  EXPECT_FALSE(test.harness.has_interrupted_run());
  test.script({call_tool("1"), call_tool("2"), call_tool("3"), call_tool("4"), say("never")});
  EXPECT_FALSE(test.harness.prompt("hi"));
  for (int resume = 1; resume <= 3; ++resume) {
    test.harness = test.create();
    ASSERT_TRUE(test.harness.has_interrupted_run());
    EXPECT_FALSE(test.harness.continue_interrupted_run());
    // The call before has used up the marker, though its run failed.
    EXPECT_EQ(test.harness.continue_interrupted_run().value().end, RunEnd::nothing_to_do);
  }
  test.harness = test.create();
  EXPECT_EQ(test.harness.continue_interrupted_run().value().end, RunEnd::nothing_to_do);
  // The first prompt and three resumes make 4 requests. The last harness only stores its notice,
  // the final *custom, without asking the model.
  EXPECT_EQ(test.provider->calls(), 4u);
  EXPECT_EQ(test.conversation(), "hi !1 =1 *custom !2 =2 *custom !3 =3 *custom !4 =4 *custom");

  // A run that came to its last reply isn't one to go on with.
  refuse_results = false;
  EXPECT_EQ(test.harness.prompt("again").value().end, RunEnd::completed);
  EXPECT_FALSE(test.create().has_interrupted_run());
}

}  // namespace
}  // namespace corvid
