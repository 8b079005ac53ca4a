#include "harness/compaction/compact.h"

#include "harness/compaction/cut_point.h"
#include "harness/harness_fixture.h"

namespace corvid {
namespace {

using testing::HasSubstr;
using testing::Not;

// What a request for a summary says; it has a system prompt, unlike the fixture's other requests.
std::string prompt_of(const ProviderContext& request) {
  EXPECT_TRUE(request.system_prompt);
  return join_text_parts(
      std::get<std::vector<Content>>(std::get<UserMessage>(*request.messages.at(0)).content), "");
}

TEST(Compaction, ASummaryTakesThePlaceOfWhatItTells) {
  HarnessFixture test;
  ASSERT_TRUE(
      test.harness.change_settings([](auto& settings) { settings.compaction.keep_recent_tokens = 1; }));
  EXPECT_EQ(test.harness.compact().value().outcome, OperationOutcome::declined);
  test.script({say("a"), say("b")});
  ASSERT_TRUE(test.harness.prompt("hi"));
  ASSERT_TRUE(test.harness.prompt("more"));

  std::vector<std::string> prompts;
  for (const char* summary : {"history", "prefix"})
    test.provider->add_response([&prompts, summary](const ProviderContext& request) {
      prompts.push_back(prompt_of(request));
      return say(summary);
    });
  const CompactionOutcome outcome = test.harness.compact("the tests").value();
  ASSERT_EQ(outcome.outcome, OperationOutcome::completed);
  EXPECT_EQ(outcome.entry->as<CompactionEntry>()->summary,
            SharedText("history\n\n---\n\n**Turn Context (split turn):**\n\nprefix"));
  ASSERT_EQ(prompts.size(), 2u);
  EXPECT_THAT(prompts[0], HasSubstr("<conversation>\n[User]: hi\n\n[Assistant]: a\n</conversation>\n\nThe"));
  EXPECT_THAT(prompts[0], HasSubstr("error messages.\n\nAdditional focus: the tests"));
  EXPECT_THAT(prompts[1], HasSubstr("<conversation>\n[User]: more\n</conversation>\n\nThis is the PREFIX"));
  EXPECT_THAT(prompts[1], Not(HasSubstr("focus")));

  EXPECT_EQ(test.harness.compact().value().outcome, OperationOutcome::declined);
  EXPECT_EQ(test.session->open_operation(), nullptr);
  test.script({say("c")});
  ASSERT_TRUE(test.harness.prompt("next"));
  EXPECT_EQ(test.conversation(), "*compactionSummary b next c");
}

struct SmallWindow : HarnessFixture {
  static constexpr int64_t tokens = 1000;
  SmallWindow() {
    (void)harness.change_settings([](HarnessSettings& settings) {
      settings.model.context_window = tokens;
      settings.compaction = {.reserve_tokens = 300, .keep_recent_tokens = 200};
      settings.retry.enabled = false;
    });
  }
};

TEST(Compaction, AConversationOutgrowsItsWindowManyTimes) {
  SmallWindow test;
  constexpr int prompts = 20, turns = 5;
  int replies = 0, summaries = 0;
  int64_t largest = 0;
  const auto answer = [&](const ProviderContext& request) {
    if (request.system_prompt) {
      const std::string prompt = prompt_of(request);
      if (!prompt.contains("This is the PREFIX")) {
        EXPECT_EQ(prompt.contains("<previous-summary>\n"), summaries > 0);
      }
      ++summaries;
      return say("summary");
    }
    int64_t tokens = 0;
    for (const SharedMessage& message : request.messages) tokens += estimate_message_tokens(*message);
    largest = std::max(largest, tokens);
    AssistantMessage reply = ++replies % turns == 0 ? say("") : call_tool(std::to_string(replies));
    reply.content.insert(reply.content.begin(), TextContent{.text = std::string(400, 'x')});
    return reply;
  };
  for (int i = 0; i < 10 * prompts * turns; ++i) test.provider->add_response(answer);
  for (int i = 0; i < prompts; ++i) ASSERT_EQ(test.harness.prompt("go on").value().end, RunEnd::completed);
  EXPECT_EQ(replies, prompts * turns);
  EXPECT_LT(largest, SmallWindow::tokens);
  EXPECT_GT(summaries, 10);
  EXPECT_LT(summaries, 60);
}

TEST(Compaction, AFailedSummaryIsToldBeforeARunAndPassedOverInOne) {
  SmallWindow test;
  const std::string long_text(4000, 'x');
  AssistantMessage long_call = call_tool("1");
  long_call.content.insert(long_call.content.begin(), TextContent{.text = long_text});
  AssistantMessage failure = say("", StopReason::error);
  failure.error_message = "no";
  test.script({say("a"), long_call, failure, say("b")});
  ASSERT_TRUE(test.harness.prompt("hi"));
  EXPECT_EQ(test.harness.prompt("call").value().end, RunEnd::completed);

  test.script({failure, say("c")});
  const RunOutcome outcome = test.harness.prompt("more").value();
  EXPECT_EQ(outcome.end, RunEnd::failed);
  EXPECT_EQ(outcome.error->code, "compaction_failed");
  EXPECT_EQ(outcome.error->message, "Summarization failed: no");
  ASSERT_TRUE(test.harness.set_auto_compaction(false));
  EXPECT_EQ(test.harness.prompt("again").value().end, RunEnd::completed);
}

}  // namespace
}  // namespace corvid
