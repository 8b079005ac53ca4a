/*
 * Checks what passes between the two ends of a reply's stream. Some tests hold both ends in one
 * thread, which works as long as the queue stays below its limits; the others send from a second
 * task, since a full queue would block the test itself. read_all turns what arrives into short
 * strings, so a test compares kinds and texts in one step.
 */
#include "ai/event_stream.h"

#include <gmock/gmock.h>

#include "base/task.h"

namespace corvid {
namespace {

using enum AssistantEventKind;

AssistantMessageEvent delta(std::string_view piece, std::string_view whole) {
  return {.kind = text_delta,
          .text = piece,
          .message = std::make_shared<const AssistantMessage>(
              AssistantMessage{.content = {TextContent{.text = whole}}, .model = "m"})};
}

// The kinds and texts of all events up to the end.
std::vector<std::string> read_all(AssistantEventStream& stream) {
  // The terminal events here have no text, so they show up as the kind and a space, as in "done ".
  std::vector<std::string> seen;
  while (auto event = stream.next_event())
    seen.push_back(fmt::format("{} {}", enum_text(event->kind), event->text.view()));
  return seen;
}

TEST(EventStream, HandsOnEverythingAndThenTheEnd) {
  auto [sender, stream] = new_assistant_event_stream(CancelToken::none());
  EXPECT_TRUE(sender.push_event(delta("a", "a")));
  EXPECT_TRUE(sender.push_event(delta("b", "ab")));
  EXPECT_TRUE(sender.push_event(terminal_event({.model = "end", .stop_reason = StopReason::stop})));
  // Accepted but never delivered: the terminal event above has closed the reply, so the list below
  // ends with "done ".
  EXPECT_TRUE(sender.push_event(delta("c", "abc")));
  EXPECT_EQ(stream.final_message()->model, "end");
  EXPECT_THAT(read_all(stream), testing::ElementsAre("text_delta a", "text_delta b", "done "));
  EXPECT_EQ(stream.final_message()->model, "end");
}

// The task returns without a terminal event, which destroys its sender and ends the stream with no
// final message.
TEST(EventStream, EndsWhenTheSenderGivesUp) {
  auto stream =
      start_assistant_event_stream("give up", CancelToken::none(),
                                   [](AssistantEventSender& sender) { sender.push_event(delta("a", "a")); });
  EXPECT_THAT(read_all(stream), testing::ElementsAre("text_delta a"));
  EXPECT_EQ(stream.final_message(), nullptr);
}

TEST(EventStream, AnAbortedReplyKeepsWhatWasSent) {
  const CancelToken cancel;
  auto [sender, stream] = new_assistant_event_stream(cancel);
  sender.push_event(delta("a", "a"));
  AssistantMessage update{.content = {TextContent{.text = "not sent"}}, .model = "m"};
  update.usage.input = 7;
  sender.update_partial_message(update);
  // Splits the two updates: usage 7 came before the token fired and is kept, usage 8 comes after
  // it and must not count.
  cancel.cancel();
  update.usage.input = 8;
  sender.update_partial_message(update);
  EXPECT_FALSE(sender.push_event(delta("b", "ab")));
  EXPECT_TRUE(sender.push_event(terminal_event({.stop_reason = StopReason::stop})));
  EXPECT_THAT(read_all(stream), testing::ElementsAre("text_delta a", "error "));
  // The content is that of the last event sent, not "not sent" from the update, which gives only
  // the rest, such as the usage.
  AssistantMessage expected{.content = {TextContent{.text = "a"}}, .model = "m"};
  expected.usage.input = 7;
  expected.stop_reason = StopReason::aborted;
  expected.error_message = "Request aborted";
  EXPECT_EQ(*stream.final_message(), expected);
}

// With no event sent there is no partial reply to fall back on, so the terminal message arrives
// unchanged, "Stopped" included.
TEST(EventStream, AReplyAbortedBeforeItBeganKeepsItsOwnWords) {
  const CancelToken cancel;
  cancel.cancel();
  auto [sender, stream] = new_assistant_event_stream(cancel);
  const auto aborted = new_failed_assistant_message("a", "p", "m", StopReason::aborted, "Stopped", 5);
  sender.push_event(terminal_event(aborted));
  EXPECT_EQ(*stream.final_message(), aborted);
}

// How many events get in while nobody reads, given that `expected` do.
size_t count_accepted(size_t expected, const EventStreamLimits& limits, const AssistantMessageEvent& event) {
  const CancelToken cancel;
  auto [sender, stream] = new_assistant_event_stream(cancel, limits);
  std::atomic<size_t> accepted = 0;
  TaskGroup group;
  (void)group.start("push", [&] {
    while (sender.push_event(event)) {
      ++accepted;
      accepted.notify_one();
    }
  });
  // Waits without end if fewer than `expected` get in, so pass a count that the limits do allow.
  for (size_t count = accepted; count < expected; count = accepted) accepted.wait(count);
  // Frees the sender from its wait on the full queue; without it group.wait() would not return.
  cancel.cancel();
  group.wait();
  return accepted;
}

TEST(EventStream, ASlowReaderStopsTheSender) {
  const AssistantMessageEvent small = delta("a", "a");
  // The piece is one byte but the message with it is 1 MiB, so the default limit of 4 MiB has to
  // count the message too.
  const AssistantMessageEvent large = delta("a", std::string(1 << 20, 'a'));
  EXPECT_EQ(count_accepted(64, {}, small), 64u);
  EXPECT_EQ(count_accepted(3, {}, large), 3u);
  // One that is larger than the limit goes alone, instead of never.
  EXPECT_EQ(count_accepted(1, {.bytes = 1}, large), 1u);
}

TEST(EventStream, LettingGoEndsTheTaskWhateverItWaitsFor) {
  std::atomic<bool> refused = false;
  {
    auto stream =
        start_assistant_event_stream("endless", CancelToken::none(), [&](AssistantEventSender& sender) {
          while (sender.push_event(delta("a", "a"))) continue;
          refused = true;
          sender.token().sleep_for(std::chrono::hours(1));
        });
    // Makes sure the task is already sending when the stream goes out of scope.
    stream.next_event();
  }
  EXPECT_TRUE(refused);
}

// A thousand events are far more than the 64 that may queue, so the sender gets to its end only if
// final_message drops them.
TEST(EventStream, WaitingForTheMessageAloneLetsTheSenderFinish) {
  auto stream = start_assistant_event_stream("many", CancelToken::none(), [](AssistantEventSender& sender) {
    for (int i = 0; i < 1000; ++i) sender.push_event(delta("a", "a"));
    sender.push_event(terminal_event({.model = "end", .stop_reason = StopReason::stop}));
  });
  EXPECT_EQ(stream.final_message()->model, "end");
}

}  // namespace
}  // namespace corvid
