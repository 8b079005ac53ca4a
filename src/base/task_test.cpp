/*
 * Checks the tools that concurrent code here is built from: cancel tokens, task groups, queues,
 * one-shot values, broadcasts and the log filter. Where tasks are used, the group is declared
 * after what they refer to, so its destructor joins them first.
 */
#include "base/task.h"

#include <gmock/gmock.h>

#include "base/log.h"
#include "base/no_thread_left.h"
#include "base/ordered_work.h"
#include "base/parallel.h"
#include "base/queue.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;

TEST(CancelToken, FiresDownwardsOnly) {
  const CancelToken parent;
  const CancelToken sibling = parent.child();
  CancelToken grandchild;
  {
    const CancelToken child = parent.child();
    // The token in between goes out of scope here, and cancelling the parent must still reach the
    // grandchild.
    grandchild = child.child();
  }
  sibling.cancel();
  EXPECT_FALSE(parent.cancelled());
  int calls = 0;
  OnCancel on_cancel(grandchild, [&] { ++calls; });
  parent.cancel();
  EXPECT_TRUE(grandchild.cancelled());
  EXPECT_EQ(calls, 1);
}

TEST(TaskGroup, EndsWithItsTasksWhateverTheyWaitFor) {
  set_log_filter("off");
  // One queue has no room and the other has no item, so both tasks would wait forever if the
  // group's destructor didn't cancel the token.
  Queue<int> full(1), empty;
  full.push(1);
  std::atomic<int> ended = 0;
  {
    TaskGroup group;
    const CancelToken& token = group.token();
    (void)group.start("push", [&] { full.push(2, token), ++ended; });
    (void)group.start("pop", [&] { empty.pop(token), ++ended; });
    (void)group.start("sleep", [&] { token.sleep_for(1h), ++ended; });
    (void)group.start("throw", [&] { ++ended, throw std::runtime_error("ends only this task"); });
  }
  EXPECT_EQ(ended, 4);
}

TEST(TaskGroup, WhoeverWaitsForItsWorkDoesItWithoutAThread) {
  set_log_filter("off");
  const NoThreadLeft none;
  std::atomic<int> done = 0;
  for_each_in_parallel(100, [&](size_t) { ++done; });
  EXPECT_EQ(done, 100);
  OrderedWork<int, int> doubled(
      {.name = "double", .ahead = 2}, [](int number, const CancelToken&) { return 2 * number; },
      CancelToken::none());
  for (int i = 0; i < 5; ++i) doubled.add(i);
  // Results must come out in the order the numbers went in: 0, 2, 4, 6, 8.
  for (int i = 0; i < 5; ++i) EXPECT_EQ(doubled.next(), 2 * i);
}

TEST(Queue, HandsOnEverythingInOrderThroughASmallGap) {
  Queue<int> queue(3);
  TaskGroup group;
  (void)group.start("write", [&] {
    for (int i = 0; i < 10'000; ++i) queue.push(i);
    queue.close();
  });
  for (int i = 0; i < 10'000; ++i) ASSERT_EQ(queue.pop(), i);
  // Once the queue is closed and drained, pop answers at once with nothing, and push is refused.
  EXPECT_EQ(queue.pop(), std::nullopt);
  EXPECT_FALSE(queue.push(1));
  EXPECT_EQ(Queue<int>().pop_for(1ms), std::nullopt);
}

TEST(OneShot, TakesTheFirstValueOnly) {
  const OneShot<int> answer;
  EXPECT_TRUE(answer.set(1));
  EXPECT_FALSE(answer.set(2));
  EXPECT_EQ(answer.wait(), 1);
  // The first wait took the value, so a second one gets nothing.
  EXPECT_EQ(answer.wait(), std::nullopt);
}

TEST(Broadcast, TellsASlowReaderHowMuchItMissed) {
  std::optional<Broadcast<int>::Reader> reader;
  {
    Broadcast<int> broadcast(2);
    broadcast.send(0);
    reader = broadcast.subscribe();
    for (int i = 1; i <= 5; ++i) broadcast.send(i);
  }
  // The 0 was sent before the reader subscribed and doesn't count. Of 1 to 5 the broadcast keeps
  // the last two, so 3 were missed. What was kept can be read after the broadcast has died.
  EXPECT_EQ(std::get<Broadcast<int>::Missed>(*reader->next()).count, 3u);
  EXPECT_EQ(std::get<int>(*reader->next()), 4);
  EXPECT_EQ(std::get<int>(*reader->next()), 5);
  EXPECT_EQ(reader->next(), std::nullopt);
}

TEST(LogFilter, TheLongestPrefixDecides) {
  EXPECT_FALSE(set_log_filter("corvid=loud"));
  EXPECT_FALSE(set_log_filter(""));
  ASSERT_TRUE(set_log_filter("warn,corvid=info,corvid::http=error"));
  EXPECT_TRUE(log_enabled(LogLevel::info, "corvid::server"));
  EXPECT_TRUE(log_enabled(LogLevel::info, "corvid_harness::messages"));
  // A prefix has to end where a word ends: "corvid" covers "corvid::server" and "corvid_harness",
  // while "corvidae" falls back to the general warn.
  EXPECT_FALSE(log_enabled(LogLevel::info, "corvidae"));
  EXPECT_TRUE(log_enabled(LogLevel::warn, "other"));
  // Both "corvid" and "corvid::http" fit, and the longer one admits errors only.
  EXPECT_FALSE(log_enabled(LogLevel::warn, "corvid::http::client"));
}

}  // namespace
}  // namespace corvid
