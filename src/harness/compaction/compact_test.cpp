/*
 * Drives compaction through a whole harness with a scripted provider, and checks what the summary
 * requests say, what remains of the conversation and how runs end when a summary fails. Ordinary
 * and summary requests use up the same queue of responses in order, so a script also fixes which
 * request gets which answer. Several tests set keep_recent_tokens very low to force a cut in a
 * conversation of a few words. The larger ones use a model that refuses what exceeds its window.
 */
#include "harness/compaction/compact.h"

#include "base/time.h"
#include "harness/compaction/cut_point.h"
#include "harness/compaction/summary.h"
#include "harness/compaction/summary_prompts.h"
#include "harness/harness_fixture.h"
#include "harness/session/durable_store.h"
#include "harness/session/file.h"
#include "tools/tool_fixture.h"

namespace corvid {
namespace {

using testing::HasSubstr;
using testing::Not;

// What a request for a summary says; it has a system prompt, unlike the fixture's other requests.
std::string prompt_of(const ProviderContext& request) {
  EXPECT_TRUE(request.system_prompt);
  // The first message must be a user message made of content parts; another kind would throw here.
  return join_text_parts(
      std::get<std::vector<Content>>(std::get<UserMessage>(*request.messages.at(0)).content), "");
}

TEST(Compaction, ASummaryTakesThePlaceOfWhatItTells) {
  HarnessFixture test;
  // The last reply alone reaches one token, so the cut falls just before it.
  ASSERT_TRUE(
      test.harness.change_settings([](auto& settings) { settings.compaction.keep_recent_tokens = 1; }));
  EXPECT_EQ(test.harness.compact().value().outcome, OperationOutcome::declined);
  test.script({say("a"), say("b")});
  ASSERT_TRUE(test.harness.prompt("hi"));
  ASSERT_TRUE(test.harness.prompt("more"));

  std::vector<std::string> prompts;
  // The cut before `b` splits the second turn: `hi` and `a` go into the first request, `more` goes
  // into the second, and `b` is kept.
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
  // The caller's instructions go with the history and not with the split turn.
  EXPECT_THAT(prompts[1], Not(HasSubstr("focus")));

  // The branch now ends with a compaction, so another is declined, and its operation must be
  // closed all the same.
  EXPECT_EQ(test.harness.compact().value().outcome, OperationOutcome::declined);
  EXPECT_EQ(test.session->open_operation(), nullptr);
  test.script({say("c")});
  ASSERT_TRUE(test.harness.prompt("next"));
  EXPECT_EQ(test.conversation(), "*compactionSummary b next c");
}

// A window that one long text can overflow. Retries are off, so that a scripted failure uses up
// one response and isn't asked for again.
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

// Whole messages as JSON, so that a search also finds the paths in tool calls, which the text
// parts would leave out.
std::string json_of(const std::vector<SharedMessage>& messages) {
  std::string json;
  for (const SharedMessage& message : messages) json += write_json(to_json(*message));
  return json;
}

// A model that knows nothing but what a request tells it, and refuses one that its window can't hold.
struct ForgetfulModel {
  static constexpr std::string_view goal = "Build a lighthouse for the harbour.";
  static constexpr int64_t window = 32'768;
  int prompts = 0, files = 0, summaries = 0;
  int files_to_write = 0;  // before it answers the prompt

  // The replies carry the real time, because find_last_assistant_usage passes over those that
  // aren't later than the compaction summary.
  AssistantMessage answer(const ProviderContext& request) {
    AssistantMessage reply = make_reply(request);
    reply.timestamp = now_ms();
    return reply;
  }

 private:
  AssistantMessage make_reply(const ProviderContext& request) {
    // Counts one token for four characters of the system prompt, so the 12,000 characters set
    // below take 3000. Requests for summaries are measured too and can be refused.
    int64_t tokens = static_cast<int64_t>(request.system_prompt->size()) / 4;
    for (const SharedMessage& message : request.messages) tokens += estimate_message_tokens(*message);
    if (tokens > window) {
      AssistantMessage refusal = say("", StopReason::error);
      refusal.error_message = "prompt is too long";
      return refusal;
    }
    if (*request.system_prompt == summary_system_prompt) {
      ++summaries;
      // A summary repeats the goal only if its request holds it, so a goal that is dropped once
      // stays lost.
      const bool knows_goal = json_of(request.messages).contains(goal);
      return say(fmt::format("{}\n{}", knows_goal ? goal : "The goal is unknown.", std::string(4000, 's')));
    }
    // Now and then one prompt alone takes more than the window holds.
    if (!std::holds_alternative<ToolResultMessage>(*request.messages.back()))
      files_to_write = ++prompts % 50 == 0 ? 60 : 1;
    // With one file to write, the first request takes the count from 1 to 0 and writes; the one
    // after the tool result finds 0 and answers. The count is then -1 until the next prompt sets
    // it.
    if (files_to_write-- == 0) return say(std::string(1000, 'd'));
    const Json arguments{{"path", fmt::format("part{}.txt", ++files)}, {"content", std::string(2000, 'x')}};
    return {.content = {ToolCall{fmt::format("call{}", files), "write", arguments}},
            .stop_reason = StopReason::tool_use};
  }
};

TEST(Compaction, AHundredPromptsOutgrowTheWindowAndNothingThatMattersIsForgotten) {
  ToolFixture project;
  create_session_file(project.folder.path(), {.cwd = project.folder.path(), .id = "source"}).value();
  HarnessFixture test;
  ForgetfulModel model;
  // Queued in plenty, since the number of summaries isn't known beforehand.
  for (int i = 0; i < 1000; ++i)
    test.provider->add_response([&](const ProviderContext& request) { return model.answer(request); });
  for (int prompt = 1; prompt <= 100; ++prompt) {
    // True for prompts 1, 41 and 81. The session is read back from its file, so nothing that the
    // old harness held in memory can help.
    if (prompt % 40 == 1) {  // the program is started anew
      test.session = open_durable_session_store(project.folder.path(), "source").value();
      test.harness = test.create();
      ASSERT_TRUE(test.harness.change_settings([&](HarnessSettings& settings) {
        settings.model.context_window = ForgetfulModel::window;
        settings.system_prompt = std::string(12'000, 'p');
        settings.tools = new_builtin_tools(project.context);
      }));
    }
    const auto outcome = test.harness.prompt(prompt == 1 ? std::string(ForgetfulModel::goal) : "Go on.");
    ASSERT_TRUE(outcome) << outcome.error().message;
    ASSERT_EQ(outcome->end, RunEnd::completed) << prompt << ": " << outcome->error->message;
  }
  const std::string known = json_of(test.session->branch_context().value().messages);
  EXPECT_THAT(known, HasSubstr(ForgetfulModel::goal));
  // The model's summaries name no files, so a path whose call has been cut away must have come
  // through the file lists that one compaction hands to the next.
  for (int file = 1; file <= model.files; ++file)
    EXPECT_THAT(known, HasSubstr(fmt::format("part{}.txt", file)));
  // Less than one summary for two prompts; a cut that freed too little would need another one soon
  // after.
  EXPECT_LT(model.summaries, 50);
}

TEST(Compaction, AConversationGoesOnWhateverTheWindowHolds) {
  // `known_window` is what the settings say, with 0 for unknown, and `real_window` is what the
  // model enforces. Windows are in tokens, the prompt and rules in characters.
  struct Case {
    const char* description;
    uint64_t known_window, real_window;
    size_t earlier_prompts, prompt_size, rules_size = 0;
  };
  // Rules of 100,000 characters make 25,000 tokens by the count below, against a window of 8000,
  // so a request that carries them whole is refused.
  for (const Case& test_case : {
           Case{"after a switch to a smaller model", 8000, 8000, 40, 1000},
           Case{"with a log that alone is too long", 8000, 8000, 0, 100'000},
           Case{"with both", 8000, 8000, 10, 100'000},
           Case{"with rules of the project that alone are too long", 8000, 8000, 10, 1000, 100'000},
           Case{"when the window is smaller than it was said to be", 64'000, 8000, 40, 1000},
           Case{"when nobody knows the window", 0, 8000, 40, 100'000},
       }) {
    SCOPED_TRACE(test_case.description);
    HarnessFixture test;
    // Built before the window is set, so that a long history is already there when the limit first
    // counts: 40 prompts and replies make 160,000 characters.
    for (size_t i = 0; i < test_case.earlier_prompts; ++i) {
      test.script({say(std::string(2000, 'r'))});
      ASSERT_TRUE(test.harness.prompt(std::string(2000, 'p')));
    }
    ASSERT_TRUE(test.harness.change_settings([&](HarnessSettings& settings) {
      settings.model.context_window = test_case.known_window;
      settings.system_prompt = std::string(test_case.rules_size, 'r');
    }));
    for (int i = 0; i < 100; ++i)
      test.provider->add_response([&](const ProviderContext& request) {
        uint64_t tokens = request.system_prompt.value_or("").size() / 4;
        for (const SharedMessage& message : request.messages) tokens += estimate_message_tokens(*message);
        if (tokens <= test_case.real_window) return say("answer");
        AssistantMessage refusal = say("", StopReason::error);
        // With an unknown window compact_if_needed sees no need, so this refusal is the first sign
        // that the context must shrink.
        refusal.error_message = "http error 400: prompt is too long";
        return refusal;
      });
    // More than one prompt, so that the conversation must also go on from a shortened context.
    for (int i = 0; i < 3; ++i) {
      const auto outcome = test.harness.prompt(std::string(test_case.prompt_size, 'l'));
      ASSERT_TRUE(outcome) << outcome.error().message;
      EXPECT_EQ(outcome->end, RunEnd::completed) << outcome->error.value_or(OperationError()).message;
    }
  }
}

// What an edit has taken out of the context must stay out of the summary as well, or the summary
// would bring it back.
TEST(Compaction, TheSummariserGetsWhatTheModelWould) {
  HarnessFixture test;
  test.script({say("a"), say("b")});
  ASSERT_TRUE(test.harness.prompt("my password"));
  const std::string said =
      test.session->list_entries({.type = EntryType::message, .forward = true}).value()[0]->id;
  ASSERT_TRUE(test.harness.prompt("more"));
  ASSERT_TRUE(test.session->append_entry(
      {"edit", RawEntry{Json{{"type", "context_edit"}, {"targetId", said}, {"replacement", nullptr}}}}));
  ASSERT_TRUE(
      test.harness.change_settings([](auto& settings) { settings.compaction.keep_recent_tokens = 1; }));
  // One request is for the history and one for the beginning of the split turn.
  for (int i = 0; i < 2; ++i)
    test.provider->add_response([](const ProviderContext& request) {
      EXPECT_THAT(prompt_of(request), Not(HasSubstr("password")));
      return say("summary");
    });
  EXPECT_EQ(test.harness.compact().value().outcome, OperationOutcome::completed);
}

TEST(Compaction, NobodyIsAskedToSummariseNothing) {
  // A picture leaves no text in either part, and with a null provider there is nobody to ask.
  const std::vector<SharedMessage> picture{
      std::make_shared<const AgentMessage>(UserMessage{.content = std::vector<Content>{ImageContent()}})};
  const PreparedCompaction prepared{.messages_to_summarize = picture, .turn_prefix_messages = picture};
  EXPECT_EQ(summarize_compaction(prepared, {.provider = nullptr}).value().summary,
            SharedText("No prior history."));
}

TEST(Compaction, AModelThatHasThoughtTooLongIsAskedOnceMore) {
  HarnessFixture test;
  test.script({say("a"), say("b")});
  ASSERT_TRUE(test.harness.prompt("hi"));
  ASSERT_TRUE(test.harness.prompt("more"));
  ASSERT_TRUE(test.harness.change_settings([](HarnessSettings& settings) {
    settings.model.reasoning = true;
    settings.thinking_level = ThinkingLevel::high;
    // Two tokens reach back to `more`, which begins a turn, so there is a history to summarise but
    // no split turn.
    settings.compaction.keep_recent_tokens = 2;
  }));
  // The first compaction uses up both empty answers and fails. The second gets `hist`, which was
  // cut off, asks again and takes `history`.
  test.script({say(""), say(""), say("hist", StopReason::length), say("history")});
  EXPECT_EQ(test.harness.compact().value().error->message,
            "Summarization failed: The model wrote no summary");
  const CompactionOutcome outcome = test.harness.compact().value();
  ASSERT_EQ(outcome.outcome, OperationOutcome::completed);
  EXPECT_EQ(outcome.entry->as<CompactionEntry>()->summary, SharedText("history"));
}

// A service refuses a summary that may be longer than its model can write.
TEST(Compaction, ASummaryIsAskedForWithoutALimitWhereNobodyKnowsTheModels) {
  HarnessFixture test;
  ASSERT_TRUE(
      test.harness.change_settings([](auto& settings) { settings.compaction.keep_recent_tokens = 1; }));
  AssistantMessage refusal = say("", StopReason::error);
  refusal.error_message = "http error 400: max_tokens is too large";
  AssistantMessage bad_key = refusal;
  bad_key.error_message = "http error 401: invalid key";
  // The wrong key ends the first compaction at once. In the second, the refused limit leads to a
  // request without one, which brings `history`, and then `prefix` follows.
  test.script({say("a"), say("b"), bad_key, refusal, say("history"), say("prefix")});
  ASSERT_TRUE(test.harness.prompt("hi"));
  ASSERT_TRUE(test.harness.prompt("more"));
  EXPECT_EQ(test.harness.compact().value().outcome, OperationOutcome::failed);
  EXPECT_EQ(test.harness.compact().value().outcome, OperationOutcome::completed);
  // The first two belong to the prompts. The limit is dropped for the repeated history request
  // alone; the prefix has a limit of its own again.
  EXPECT_THAT(test.provider->output_limits(),
              testing::ElementsAre(std::nullopt, std::nullopt, 13'107, 13'107, std::nullopt, 8192));
}

TEST(Compaction, AFailedSummaryIsToldBeforeARunAndPassedOverInOne) {
  SmallWindow test;
  const std::string long_text(4000, 'x');
  AssistantMessage long_call = call_tool("1");
  long_call.content.insert(long_call.content.begin(), TextContent{.text = long_text});
  AssistantMessage failure = say("", StopReason::error);
  failure.error_message = "no";
  ASSERT_TRUE(test.harness.change_settings([](auto& settings) { settings.model.max_tokens = 500; }));
  // `long_call` overflows the window in the middle of the run, so `failure` answers the request
  // for a summary, and the run still goes on to `b`.
  test.script({say("a"), long_call, failure, say("b")});
  ASSERT_TRUE(test.harness.prompt("hi"));
  EXPECT_EQ(test.harness.prompt("call").value().end, RunEnd::completed);

  // The context is still too long, so this run asks for a summary before anything else and ends
  // with its failure.
  test.script({failure});
  const RunOutcome outcome = test.harness.prompt("more").value();
  EXPECT_EQ(outcome.end, RunEnd::failed);
  EXPECT_EQ(outcome.error->code, "compaction_failed");
  EXPECT_EQ(outcome.error->message, "Summarization failed: no");
  // The abort comes while the summary is being written, and the run must end as aborted, not as
  // failed.
  test.provider->add_response([&](const ProviderContext&) {
    EXPECT_TRUE(test.harness.abort());
    return say("never");
  });
  EXPECT_EQ(test.harness.prompt("stopped").value().end, RunEnd::aborted);
  // Whoever asks again gets an answer.
  for (const char* answer : {"first", "second"}) {
    // The summary fails again, but now the run goes on to its own request.
    test.script({failure, say(answer)});
    EXPECT_EQ(test.harness.prompt("more").value().end, RunEnd::completed);
  }

  // One response is queued, which leaves none for a summary once compaction is switched off.
  test.script({say("c")});
  ASSERT_TRUE(test.harness.set_auto_compaction(false));
  EXPECT_EQ(test.harness.prompt("again").value().end, RunEnd::completed);
}

}  // namespace
}  // namespace corvid
