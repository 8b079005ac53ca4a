/*
 * Checks how an error's text is judged and how long the pauses are, and then whole runs against
 * scripted replies. RetryFixture gives those runs a budget of two retries and one fixed pause.
 * Each script lists the replies in the order of the requests, and the conversation afterwards
 * shows which of them were kept.
 */
#include "harness/run/retry.h"

#include "harness/harness_fixture.h"

namespace corvid {
namespace {

using std::chrono::milliseconds;
using testing::ElementsAre;

AssistantMessage fail_with(std::string_view error, std::string_view said = "half") {
  AssistantMessage reply = say(said, StopReason::error);
  reply.error_message = error;
  return reply;
}

TEST(Retry, TellsPassingErrorsFromLastingOnes) {
  // The 520 and the 409 match no phrase, so only the status read from the text lets them pass. The
  // text with "billing" passes because "please retry in " is looked for before the lasting
  // phrases.
  for (const char* passing :
       {"Overloaded", "503 Service Unavailable", "http error 429: Too many tokens, please wait",
        "http error 409: conflict", "http error 408: ", "http error 520: <html>",
        "http error 429: check your plan and billing details. Please retry in 34s.", "server_error: Sorry"})
    EXPECT_TRUE(is_retryable_assistant_error(fail_with(passing))) << passing;
  // Some hold a passing status by chance: 250012 and 199500 both contain 500, as does req_500
  // behind a 401. A lasting phrase also outweighs a real status, as in the 500 about billing.
  for (const char* lasting :
       {"429: insufficient_quota", "invalid credentials", "prompt is too long: 250012 tokens",
        "http error 401: req_500", "http error 402: 429", "http error 500: billing",
        "http error 400: input length and `max_tokens` exceed context limit: 199500 + 8192 > 200000"})
    EXPECT_FALSE(is_retryable_assistant_error(fail_with(lasting))) << lasting;
  EXPECT_FALSE(is_retryable_assistant_error(say("", StopReason::error)));
  AssistantMessage aborted = fail_with("timeout");
  aborted.stop_reason = StopReason::aborted;
  EXPECT_FALSE(is_retryable_assistant_error(aborted));
}

TEST(Retry, PausesDoubleUpToTheirLimit) {
  const auto pauses = [](milliseconds base, milliseconds most) {
    RetryBudget budget({.base_delay = base, .max_delay = most});
    return std::vector{budget.begin_retry(), budget.begin_retry(), budget.begin_retry()};
  };
  EXPECT_THAT(pauses(milliseconds(2000), milliseconds(60000)),
              ElementsAre(milliseconds(2000), milliseconds(4000), milliseconds(8000)));
  // 2000 is more than half of 3000, so the third pause is the limit itself and not 4000.
  EXPECT_THAT(pauses(milliseconds(1000), milliseconds(3000)),
              ElementsAre(milliseconds(1000), milliseconds(2000), milliseconds(3000)));
  EXPECT_THAT(pauses(milliseconds(2000), milliseconds(5)),
              ElementsAre(milliseconds(5), milliseconds(5), milliseconds(5)));
  // What the service asks for doesn't feed the doubling: the second pause is 4000, not twice
  // 21700. The third asks for 90000 and is cut to the limit.
  RetryBudget budget({.max_delay = milliseconds(30000)});
  EXPECT_THAT((std::vector{budget.begin_retry(milliseconds(21700)), budget.begin_retry(milliseconds(10)),
                           budget.begin_retry(milliseconds(90000))}),
              ElementsAre(milliseconds(21700), milliseconds(4000), milliseconds(30000)));
  // The base is just over half of the largest value, so doubling it would overflow.
  EXPECT_EQ(pauses(milliseconds::max() / 2 + milliseconds(1), milliseconds::max())[2], milliseconds::max());
}

struct RetryFixture : HarnessFixture {
  explicit RetryFixture(milliseconds pause) {
    (void)harness.change_settings([&](HarnessSettings& settings) {
      // With the base equal to the limit, the pause stays the same for each retry.
      settings.retry = {.max_retries = 2, .base_delay = pause, .max_delay = pause};
    });
  }
};

TEST(Retry, AFailedReplyLeavesNoTraceOnceItsRetrySucceeds) {
  RetryFixture test(milliseconds(0));
  std::vector<uint32_t> announced;
  test.on_event = [&](const AgentEvent& event) {
    if (const auto* retry = std::get_if<RetryScheduledEvent>(&event)) announced.push_back(retry->attempt);
  };
  test.script({call_tool("1"), fail_with("Overloaded"), fail_with("429"), say("done")});
  EXPECT_EQ(test.harness.prompt("hi").value().end, RunEnd::completed);
  EXPECT_EQ(test.conversation(), "hi !1 =1 done");
  EXPECT_THAT(announced, ElementsAre(1, 2));

  // The newest record comes first. It announces attempt 3, the request after two retries, and the
  // id it reserved has become that of the final reply.
  const auto records = test.session->list_records({.type = RecordType::retry_pending}).value();
  ASSERT_EQ(records.size(), 2u);
  EXPECT_EQ(records[0]->as<RetryPending>()->attempt, 3u);
  EXPECT_EQ(records[0]->as<RetryPending>()->result_entry_id, test.session->lane_leaf().value());
}

TEST(Retry, KeepsTheLastFailureWhenItGivesUp) {
  RetryFixture test(milliseconds(0));
  // Two retries allow three requests, so "c" is stored while "a" and "b" vanish. The fourth reply
  // is left for the next prompt.
  test.script({fail_with("429", "a"), fail_with("429", "b"), fail_with("429", "c"), say("next")});
  const RunOutcome outcome = test.harness.prompt("hi").value();
  EXPECT_EQ(outcome.end, RunEnd::failed);
  EXPECT_EQ(outcome.error->code, "error");
  EXPECT_EQ(test.harness.prompt("again").value().end, RunEnd::completed);
  EXPECT_EQ(test.conversation(), "hi c again next");
}

TEST(Retry, StopEndsThePause) {
  RetryFixture test(std::chrono::hours(1));
  // The event comes before the pause, so aborting here cuts the hour short. The failure that was
  // held back is then stored, and the run counts as failed.
  test.on_event = [&](const AgentEvent& event) {
    if (!std::holds_alternative<RetryScheduledEvent>(event)) return;
    EXPECT_TRUE(test.harness.abort());
  };
  test.script({fail_with("429"), say("next")});
  EXPECT_EQ(test.harness.prompt("hi").value().end, RunEnd::failed);
  EXPECT_EQ(test.harness.prompt("again").value().end, RunEnd::completed);
  EXPECT_EQ(test.conversation(), "hi half again next");
}

}  // namespace
}  // namespace corvid
