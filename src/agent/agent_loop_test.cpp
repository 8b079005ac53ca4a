/*
 * Runs the whole loop against scripted replies and compares what happened with short strings.
 * `ScriptedRun` is both the hooks and the record: its queues feed the loop, and its lists keep the
 * requests, the conversions and the event names in order. A test fills the queues, runs the loop
 * once, then checks the result and these lists, with `in_short` turning messages into text such as
 * "hi !1 =1".
 */
#include "agent/agent_loop.h"

#include <gmock/gmock.h>

#include <deque>

#include "agent/conversation_fixture.h"
#include "ai/providers/faux.h"

namespace corvid {
namespace {

using testing::ElementsAre;
using Messages = std::vector<SharedMessage>;

// Runs the loop with scripted replies, and writes down what it asks and tells.
struct ScriptedRun : AgentLoopHooks {
  ScriptedProvider provider;
  // Each entry answers one call of the hook, so an empty entry means that nothing was waiting at
  // that moment.
  std::deque<Messages> steering, follow_ups;
  std::optional<Messages> replacement;
  // Counts down once a turn and stops the run on reaching 0: with 1, the run ends after its first
  // turn.
  int turns_left = 100;
  CancelToken cancel;
  std::vector<std::string> events, requests, conversions;

  explicit ScriptedRun(std::vector<AssistantMessage> replies) {
    for (AssistantMessage& reply : replies) provider.add_response(std::move(reply));
  }

  AssistantEventStream stream_reply(const ProviderContext& context) override {
    requests.push_back(in_short(context.messages));
    return provider.stream({}, context, {.cancel = cancel});
  }
  Messages convert_messages(Messages messages) override {
    conversions.push_back(in_short(messages));
    return messages;
  }
  // Handed out once; later requests find nothing to replace.
  std::optional<Messages> before_request(const Messages&) override { return std::exchange(replacement, {}); }
  bool should_stop() override { return --turns_left == 0; }
  Messages take_steering_messages() override { return take(steering); }
  Messages take_follow_up_messages() override { return take(follow_ups); }
  void emit(const AgentEvent& event) override {
    // Updates in a row are written down as one, so the expected events don't depend on how many
    // pieces a reply arrives in.
    if (!events.empty() && event.type() == "message_update" && events.back() == "message_update") return;
    events.emplace_back(event.type());
  }

  static Messages take(std::deque<Messages>& queue) {
    if (queue.empty()) return {};
    Messages messages = std::move(queue.front());
    queue.pop_front();
    return messages;
  }
  static AgentContext context(Messages messages) {
    return {
        .system_prompt = "Help.", .messages = std::move(messages), .tools = {std::make_shared<EchoTool>()}};
  }
};

TEST(AgentLoop, GoesOnUntilNothingIsLeftToDo) {
  ScriptedRun run({call_tool("1"), say("done"), say("also")});
  // Nothing waits at the start; "faster" comes after the first turn, together with the tool's
  // result.
  run.steering = {{}, {user("faster")}};
  // Both messages are one answer, so they share the third turn.
  run.follow_ups = {{user("next"), user("more")}};
  const auto result = start_agent_loop(ScriptedRun::context({user("hi")}), run, run.cancel);
  ASSERT_TRUE(result);
  EXPECT_EQ(result->outcome, LoopOutcome::completed);
  EXPECT_EQ(in_short(result->new_messages), "!1 =1 faster done next more also");
  EXPECT_THAT(run.requests, ElementsAre("hi", "hi !1 =1 faster", "hi !1 =1 faster done next more"));
  // Only what is new gets converted: put together, these three make up the last request.
  EXPECT_THAT(run.conversions, ElementsAre("hi", "!1 =1 faster", "done next more"));
  // "hi" has no events, since it was in the context from the start. The pair before the first
  // "turn_end" is the tool's result, and user messages have no update between start and end.
  EXPECT_THAT(
      run.events,
      ElementsAre("agent_start", "turn_start", "message_start", "message_update", "message_end",
                  "tool_execution_start", "tool_execution_end", "message_start", "message_end", "turn_end",
                  "turn_start", "message_start", "message_end", "message_start", "message_update",
                  "message_end", "turn_end", "turn_start", "message_start", "message_end", "message_start",
                  "message_end", "message_start", "message_update", "message_end", "turn_end", "agent_end"));
}

TEST(AgentLoop, EndsByTheReplyOrTheHooks) {
  struct Case {
    AssistantMessage reply;
    int turns_left;
    LoopOutcome outcome;
    std::string_view added;
  };
  // With `error` or `aborted` the call stays unanswered. With `length` it is refused, which also
  // shows as "=1", and the model is asked again. Cut-off text has no calls, so nothing follows it.
  // In the last case the hook stops the run before the model reads the result, which counts as
  // completed because nothing was cancelled.
  const Case cases[] = {
      {call_tool("1", StopReason::error), 9, LoopOutcome::failed, "!1"},
      {call_tool("1", StopReason::aborted), 9, LoopOutcome::aborted, "!1"},
      {call_tool("1", StopReason::length), 9, LoopOutcome::completed, "!1 =1 end"},
      {say("cut", StopReason::length), 9, LoopOutcome::completed, "cut"},
      {call_tool("1"), 1, LoopOutcome::completed, "!1 =1"},
  };
  for (const Case& test : cases) {
    // Only the third case should reach "end"; in the others it would show up in the new messages
    // if the loop went on too long.
    ScriptedRun run({test.reply, say("end")});
    run.turns_left = test.turns_left;
    const auto result = start_agent_loop(ScriptedRun::context({user("hi")}), run, run.cancel);
    ASSERT_TRUE(result) << test.added;
    EXPECT_EQ(result->outcome, test.outcome) << test.added;
    EXPECT_EQ(in_short(result->new_messages), test.added);
    EXPECT_EQ(run.events.back(), "agent_end");
  }
}

TEST(AgentLoop, AContextChangedBeforeARequestStays) {
  ScriptedRun run({call_tool("1"), call_tool("2"), say("end")});
  run.replacement = {user("summary")};
  ASSERT_TRUE(start_agent_loop(ScriptedRun::context({user("long"), user("story")}), run, run.cancel));
  // The replacement is given before the first request only, yet the later ones begin with it too,
  // and "long story" never comes back.
  EXPECT_THAT(run.requests, ElementsAre("summary", "summary !1 =1", "summary !1 =1 !2 =2"));
}

TEST(AgentLoop, GoesOnFromAReplyWhoseToolsHaventRun) {
  ScriptedRun run({say("end")});
  const auto reply = std::make_shared<const AgentMessage>(call_tool("1"));
  const auto result = continue_agent_loop(ScriptedRun::context({user("hi"), reply}), run, run.cancel);
  ASSERT_TRUE(result);
  // "!1" is missing because the reply was there before the run; only its result and what followed
  // are new.
  EXPECT_EQ(in_short(result->new_messages), "=1 end");
  EXPECT_THAT(run.requests, ElementsAre("hi !1 =1"));

  // No replies are needed, as the loop has to refuse before it asks for one or sends an event.
  ScriptedRun refused({});
  const auto error = continue_agent_loop(ScriptedRun::context({user("hi")}), refused, refused.cancel);
  ASSERT_FALSE(error);
  EXPECT_EQ(error.error().kind, AgentLoopErrorKind::invalid_state);
  EXPECT_THAT(refused.events, testing::IsEmpty());
}

}  // namespace
}  // namespace corvid
