/*
 * Drives `ScriptedProvider` through its public interface and checks the events and final messages
 * that come out. The tests cover block order, the usage estimate, missing replies, cancellation
 * from outside and by the provider's own timer, and deferred polls. Those about cancellation use a
 * speed so low that they would hang for most of an hour if a pause couldn't be interrupted.
 */
#include "ai/providers/faux.h"

#include <gmock/gmock.h>

namespace corvid {
namespace {

using namespace std::chrono_literals;
using enum AssistantEventKind;

const Model model{.id = "m", .api = "faux", .provider = "p"};

// The model "other" differs from the one asked for, as the provider replaces it anyway.
AssistantMessage say(std::string_view text) {
  return {.content = {TextContent{.text = text}}, .model = "other", .stop_reason = StopReason::stop};
}

std::vector<AssistantMessageEvent> read_all(AssistantEventStream stream) {
  std::vector<AssistantMessageEvent> events;
  while (auto event = stream.next_event()) events.push_back(*std::move(event));
  return events;
}

TEST(ScriptedProvider, StreamsAReplyBlockByBlock) {
  ScriptedProvider provider;
  const Json arguments = parse_json(R"({"path":"/a/rather/long/path/to/some/file","limit":3})").value();
  const AssistantMessage reply{
      .content = {ThinkingContent{.thinking = "Let me see what is in that file."},
                  ImageContent{.data = "AAAA"}, ToolCall{.id = "1", .name = "read", .arguments = arguments}},
      .stop_reason = StopReason::tool_use};
  provider.add_response(reply);
  const auto events = read_all(provider.stream(model, {}, {}));

  std::string kinds, thinking, written;
  for (const auto& event : events) {
    // Chunk sizes vary, so runs of the same kind are folded into one before the comparison.
    if (!kinds.ends_with(enum_text(event.kind))) kinds.append(" ").append(enum_text(event.kind));
    if (event.kind == thinking_delta) {
      thinking += event.text;
      // The message in each event must hold just the text of the deltas up to then, not that of
      // later ones.
      EXPECT_EQ(std::get<ThinkingContent>(event.message->content[0]).thinking, thinking);
    }
    if (event.kind == toolcall_delta) written += event.text;
  }
  EXPECT_EQ(
      kinds,
      " start thinking_start thinking_delta thinking_end toolcall_start toolcall_delta toolcall_end done");
  EXPECT_EQ(written, write_json(arguments));
  // The event before the last is the end of the call. The call has index 1 here and 2 in the
  // reply, because the image between is not streamed.
  EXPECT_EQ(events[events.size() - 2].message->content[1], reply.content[2]);
  EXPECT_EQ(events.back().message->content, reply.content);
  EXPECT_EQ(events.back().message->provider, "p");
}

TEST(ScriptedProvider, EstimatesUsageFromWhatWasSaid) {
  ScriptedProvider provider;
  provider.add_response([](const ProviderContext& context) { return say(*context.system_prompt); });
  ProviderContext context{.system_prompt = "S"};
  context.messages.push_back(std::make_shared<const AgentMessage>(UserMessage{.content = SharedText("hi")}));
  const auto message = provider.stream(model, context, {.cache_key = "k"}).final_message();
  // Input is "system:S" with 8 bytes, a separator of 2 and "user:hi" with 7: 17 bytes round up to
  // 5 tokens. The output "S" rounds up to 1.
  EXPECT_EQ(message->usage, (Usage{.input = 5, .output = 1, .total_tokens = 6}));
  EXPECT_EQ(provider.calls(), 1u);
  EXPECT_THAT(provider.cache_keys(), testing::ElementsAre("k"));
}

TEST(ScriptedProvider, SaysWhyItHasNoReply) {
  ScriptedProvider provider;
  auto events = read_all(provider.stream(model, {}, {}));
  ASSERT_EQ(events.size(), 2u);
  EXPECT_EQ(events[1].kind, error);
  EXPECT_EQ(events[1].message->error_message, "No more faux responses queued");
  // A default message has no stop reason, which is a different failure from an empty queue.
  provider.add_response(AssistantMessage());
  EXPECT_EQ(provider.stream(model, {}, {}).final_message()->error_message,
            "Faux response ended without a stop reason");
}

TEST(ScriptedProvider, StopsInTheMiddleOfAPause) {
  ScriptedProvider provider({}, {.tokens_per_second = 0.001});
  // The second reply is for the stream at the end of the test, which is dropped during its pause.
  for (int i = 0; i < 2; ++i) provider.add_response(say("never said"));
  StreamOptions options;
  auto stream = provider.stream(model, {}, options);
  EXPECT_EQ(stream.next_event()->kind, start);
  EXPECT_EQ(stream.next_event()->kind, text_start);
  // The stream works with a copy of this token, so the call shows that copies share their state.
  options.cancel.cancel();
  EXPECT_EQ(stream.next_event()->message->error_message, "Request was aborted");
  // Letting go of a stream ends its pause too, or this would take an hour.
  provider.stream(model, {}, {}).next_event();
}

TEST(ScriptedProvider, AbortsByItself) {
  ScriptedProvider provider({}, {.tokens_per_second = 0.001, .abort_after = 1ms});
  provider.add_response(say("never said"));
  // Constant on purpose of the check below: the provider cancels through its copy, and it shows
  // here.
  const StreamOptions options;
  EXPECT_EQ(provider.stream(model, {}, options).final_message()->stop_reason, StopReason::aborted);
  EXPECT_TRUE(options.cancel.cancelled());
}

TEST(ScriptedProvider, AnswersPollsInTheOrderOfTheScript) {
  ScriptedProvider provider;
  provider.add_deferred_poll(DeferredHandle{.id = "again"});
  provider.add_deferred_poll(say("here it is"));
  // Each poll gives a start event and then the outcome, which is why the checks look at index 1.
  // The third finds the queue empty.
  const auto poll = [&] { return read_all(provider.poll_deferred({.id = "x"}, {})); };
  EXPECT_EQ(poll()[1].message->deferred->id, "again");
  EXPECT_EQ(poll()[1].message->content, say("here it is").content);
  const auto failed = poll();
  EXPECT_EQ(failed[1].kind, error);
  EXPECT_EQ(join_text_parts(failed[1].message->content, ""), "no scripted deferred poll for handle x");
}

}  // namespace
}  // namespace corvid
