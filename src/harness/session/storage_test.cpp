/*
 * Checks SessionStorage from outside: how entries branch, how queries cut, what a refusal leaves
 * behind and what records add up to. All tests but the last have no writer and so stay in memory;
 * the last one has a writer that fails every other time while a second thread appends records.
 * Many expected numbers rest on entries and records sharing one sequence that starts at 1.
 */
#include "harness/session/storage.h"

#include <gmock/gmock.h>

#include <limits>

#include "base/queue.h"

namespace corvid {
namespace {

using testing::ElementsAre;

// The id is also the message's text. It is used twice, so it is copied and not moved.
ProvisionedEntry said(std::string id) {
  return {id, MessageEntry{std::make_shared<const AgentMessage>(UserMessage{SharedText(id)})}};
}
// Opens an operation on the lane "main", which then refuses another start until this one is
// finished.
JournalRecord started(std::string id) {
  return {.id = std::move(id), .content = OperationStarted{.intent = RunIntent{}}};
}
// Leaves the record's own id empty, and several such records are accepted in a row.
JournalRecord frame(FrameOp op, uint64_t stream) {
  return {.content = AssistantFrame{.run_id = "run", .stream_index = stream, .op = op, .entry_id = "entry"}};
}

// Fits lists of entries and of records. A query that failed makes value() throw, which fails the
// test.
template <class Items>
std::vector<std::string> ids_of(const Result<Items>& items) {
  std::vector<std::string> ids;
  for (const auto& item : items.value()) ids.push_back(item->id);
  return ids;
}

// Builds a tree with a at the root: b and then d on "main", c on "side", and e after going back to
// a.
TEST(SessionStorage, EntriesFollowTheLeafOfTheirLane) {
  SessionStorage storage({});
  EXPECT_EQ(storage.append_entry(said("a")).value()->parent_id, std::nullopt);
  EXPECT_EQ(storage.append_entry(said("b")).value()->parent_id, "a");
  ASSERT_TRUE(storage.create_lane("side", "a"));
  ASSERT_TRUE(storage.append_entry(said("c"), "side"));
  ASSERT_TRUE(storage.append_entry(said("d")));

  // Going back: the new branch is what counts, and the old one is still there.
  ASSERT_TRUE(storage.set_lane_leaf("main", "a"));
  // Four entries came before. Creating a lane and moving one use up no sequence number.
  EXPECT_EQ(storage.append_entry(said("e")).value()->seq, 5u);
  EXPECT_THAT(ids_of(storage.list_branch_entries({.forward = true})), ElementsAre("a", "e"));
  // The given leaf replaces that of "main", which is e by now, so the left branch can still be
  // read.
  EXPECT_THAT(ids_of(storage.list_branch_entries({}, {.leaf = "d"})), ElementsAre("d", "b", "a"));
  EXPECT_EQ(storage.branch_context().value().messages.size(), 2u);
}

// The entries a to e get the sequence numbers 1 to 5, which the cursors below refer to.
TEST(SessionStorage, QueriesSelectOrderAndCut) {
  SessionStorage storage({});
  for (const char* id : {"a", "b"}) ASSERT_TRUE(storage.append_entry(said(id)));
  ASSERT_TRUE(storage.append_entry({"c", CustomEntry{"note"}}));
  ASSERT_TRUE(storage.append_entry({"d", CustomEntry{"other"}}));
  ASSERT_TRUE(storage.append_entry(said("e")));

  EXPECT_THAT(ids_of(storage.list_entries()), ElementsAre("e", "d", "c", "b", "a"));
  // Newest first, a cursor of 4 leaves 3, 2 and 1, and the limit keeps the first two of them.
  EXPECT_THAT(ids_of(storage.list_entries({.limit = 2, .cursor = 4})), ElementsAre("c", "b"));
  // Oldest first, the cursor works the other way: behind 3 come 4 and 5.
  EXPECT_THAT(ids_of(storage.list_entries({.forward = true, .cursor = 3})), ElementsAre("d", "e"));
  EXPECT_THAT(ids_of(storage.list_entries({.type = EntryType::message, .limit = 1})), ElementsAre("e"));
  EXPECT_THAT(ids_of(storage.list_entries({.custom_type = "note"})), ElementsAre("c"));
  EXPECT_THAT(ids_of(storage.list_branch_entries({.limit = 2})), ElementsAre("e", "d"));
  // The way up from e ends at d, the first custom entry it meets, so c is not reached. Only then
  // is the order turned.
  EXPECT_THAT(ids_of(storage.list_branch_entries({.forward = true}, {.stop_type = EntryType::custom})),
              ElementsAre("d", "e"));
  // The way is e, d, c, b. The limit counts in the order asked for, so it keeps b and not e.
  EXPECT_THAT(ids_of(storage.list_branch_entries({.forward = true, .limit = 1}, {.stop_id = "b"})),
              ElementsAre("b"));

  EXPECT_EQ(storage.list_entries({.limit = 0}).error().message, "limit must be a positive integer");
  // UINT64_MAX is what -1 becomes as a uint64_t.
  EXPECT_EQ(storage.list_records({.cursor = UINT64_MAX}).error().message,
            "cursor sequence must be a non-negative integer");
  EXPECT_EQ(storage.list_branch_entries({}, {.leaf = "x"}).error().message, "Entry not found: x");
  EXPECT_EQ(storage.list_branch_entries({}, {.lane = "x"}).error().message, "Lane not found: x");
}

TEST(SessionStorage, WhatIsRefusedChangesNothing) {
  SessionStorage storage({});
  ASSERT_TRUE(storage.append_entry(said("a")));
  ASSERT_TRUE(storage.append_record(started("run")));
  const double infinite = std::numeric_limits<double>::infinity();
  // Gives empty text for a success, so a change that should have been refused shows up as a plain
  // mismatch.
  const auto text_of = [](const auto& result) { return result ? "" : result.error().message; };

  EXPECT_EQ(text_of(storage.append_entry(said("a"))), "Session id already exists: a");
  // The id belongs to a record here: entries and records can't share one.
  EXPECT_EQ(text_of(storage.append_entry(said("run"))), "Session id already exists: run");
  EXPECT_EQ(text_of(storage.append_entry(said("b"), "side")), "Lane not found: side");
  // The number sits in an array within an object, so the check has to go down into nested values.
  EXPECT_EQ(text_of(storage.append_entry({"b", CustomEntry{"x", Json{{"a", {1, infinite}}}}})),
            "Durable payload contains a non-finite number");
  EXPECT_EQ(
      text_of(storage.append_entry({"b", CompactionEntry{.usage = Usage{.cost = {.total = infinite}}}})),
      "Durable payload contains a non-finite number");
  // An operation is open as well, so the message shows that the id is checked first.
  EXPECT_EQ(text_of(storage.append_record(started("a"))), "Session id already exists: a");
  EXPECT_EQ(text_of(storage.append_record(started("b"))), "Lane main already has an open operation run");
  // No entry x exists either, but the taken name is reported first.
  EXPECT_EQ(text_of(storage.create_lane("main", "x")), "Lane already exists: main");
  EXPECT_EQ(text_of(storage.create_lane("side", "x")), "Entry not found: x");
  EXPECT_EQ(text_of(storage.set_lane_leaf("side", "a")), "Lane not found: side");
  // A record's id exists but is no entry, so it can't be a leaf.
  EXPECT_EQ(text_of(storage.set_lane_leaf("main", "run")), "Entry not found: run");
  EXPECT_EQ(text_of(storage.set_entry_label("x", "l")), "Entry not found: x");

  EXPECT_EQ(storage.list_lanes().size(), 1u);
  // a has 1 and the record has 2. The refused attempts used no number, and the id b is still free.
  EXPECT_EQ(storage.append_entry(said("b")).value()->seq, 3u);
}

// The four records get the numbers 1 to 4, in the order of the list.
TEST(SessionStorage, RecordsTellWhatARunDid) {
  SessionStorage storage({});
  const Usage usage{.input = 10,
                    .output = 5,
                    .cache_read = 3,
                    .cache_write = 2,
                    .total_tokens = 20,
                    .cost = {.total = 0.5}};
  ASSERT_TRUE(storage.append_records_in_order(
      {started("run"),
       {.id = "queued", .content = QueueEnqueued{QueueKind::steer, {}, said("q")}},
       {.id = "usage", .content = UsageRecord{usage, UsageCause::assistant, "run"}},
       {.id = "other",
        .content = OperationFinished{.run_id = "else", .outcome = OperationOutcome::aborted}}}));
  // The last record finishes the run "else", so "run" stays open.
  EXPECT_EQ(storage.open_operation()->id, "run");
  // A start belongs to the run that bears its own id; the usage record names that run.
  EXPECT_THAT(ids_of(storage.list_records({.run_id = "run", .forward = true})), ElementsAre("run", "usage"));
  EXPECT_THAT(ids_of(storage.list_records({.limit = 1})), ElementsAre("other"));
  // Unlike with entries, the cursor keeps the higher numbers in this order too: 4 and 3, not 1.
  EXPECT_THAT(ids_of(storage.list_records({.cursor = 2})), ElementsAre("other", "usage"));
  EXPECT_THAT(
      ids_of(storage.list_records({.type = RecordType::operation_started, .operation = OperationKind::run})),
      ElementsAre("run"));

  const SessionCounters counters = storage.session_counters();
  EXPECT_EQ(counters.cache_read_tokens, 3u);
  // 10 of input and 2 written to the cache. The 3 read from it are counted apart.
  EXPECT_EQ(counters.input_tokens, 12u);
  EXPECT_EQ(counters.total_tokens, 20u);
  EXPECT_EQ(counters.cost_total, 0.5);

  ASSERT_TRUE(storage.append_record({.id = "end", .content = OperationFinished{.run_id = "run"}}));
  EXPECT_EQ(storage.open_operation(), nullptr);
  EXPECT_TRUE(storage.append_record(started("next")));
}

TEST(SessionStorage, AClearedStreamTakesItsFramesWithIt) {
  SessionStorage storage({});
  ASSERT_TRUE(storage.append_records_in_order({frame(FrameOp::append, 0), frame(FrameOp::append, 0),
                                               frame(FrameOp::commit_stream, 0), frame(FrameOp::append, 1)}));
  FrameStreams streams = storage.frame_streams("run");
  EXPECT_EQ(streams.size(), 2u);
  // The commit adds an entry id to the stream and leaves both of its frames in place.
  EXPECT_EQ(streams[0].frames.size(), 2u);
  EXPECT_THAT(streams[0].committed_entry_ids, ElementsAre("entry"));
  ASSERT_TRUE(storage.append_record(frame(FrameOp::clear_stream, 0)));
  EXPECT_EQ(storage.frame_streams("run").size(), 1u);
  // Clears the whole run: stream 1 goes too, although the frame names stream 0.
  ASSERT_TRUE(storage.append_record(frame(FrameOp::clear_run, 0)));
  EXPECT_TRUE(storage.frame_streams("run").empty());
  // Six frames came before, and those that clear something take a number as well.
  EXPECT_EQ(storage.append_entry(said("a")).value()->seq, 7u);
}

TEST(SessionStorage, NamesAndLabelsAreEntriesToo) {
  SessionStorage storage({});
  ASSERT_TRUE(storage.append_entry(said("a")));
  ASSERT_TRUE(storage.set_session_name(" Plan \n"));
  EXPECT_EQ(storage.session_name(), "Plan");
  ASSERT_TRUE(storage.set_entry_label("a", "here"));
  EXPECT_EQ(storage.entry_label("a"), "here");
  // The name and the label hang behind a on "main", which makes three.
  EXPECT_EQ(storage.list_branch_entries().value().size(), 3u);
  ASSERT_TRUE(storage.set_session_name({}));
  ASSERT_TRUE(storage.set_entry_label("a", {}));
  EXPECT_EQ(storage.session_name(), std::nullopt);
  EXPECT_EQ(storage.entry_label("a"), std::nullopt);
}

// Each write wakes the recorder for one record, so 100 writes bring 100 records.
TEST(SessionStorage, ARefusedWriteLosesNoRecords) {
  // Records come in while a line is being written; every other write fails.
  Queue<int> writing(1);
  std::atomic<int> writes = 0;
  SessionStorage storage({.writer = [&](const SessionEntry& entry) -> Result<> {
    writing.push(0);
    // The entry is placed but not added: queries don't see it, yet its id is already refused to
    // others. That the append returns at all shows that records don't wait for order_.
    EXPECT_EQ(storage.get_entry(entry.id), nullptr);
    EXPECT_FALSE(storage.append_record(started(entry.id)));
    // The first write fails and the second succeeds, so entries 0, 2, 4 are lost and 1, 3, 5 are
    // stored.
    if (++writes % 2) return fail("No space left on device");
    return {};
  }});
  constexpr int rounds = 100;
  std::jthread recorder([&] {
    for (int i = 0; i < rounds; ++i) {
      writing.pop();
      EXPECT_TRUE(storage.append_record({.id = fmt::format("record {}", i), .content = AbortRequested{}}));
    }
  });
  std::vector<std::string> stored;
  for (int i = 0; i < rounds; ++i) {
    const std::string id = fmt::format("entry {}", i);
    const auto result = storage.append_entry(said(id));
    EXPECT_EQ(storage.get_entry(id) != nullptr, result.has_value());
    if (result) stored.push_back(id);
  }
  // The last record may still be on its way, so the count below has to wait for the thread.
  recorder.join();
  EXPECT_EQ(stored.size(), rounds / 2u);
  // A lost entry leaves no gap: "entry 3" follows "entry 1" directly.
  EXPECT_EQ(ids_of(storage.list_branch_entries({.forward = true})), stored);
  EXPECT_EQ(storage.list_records().value().size(), size_t{rounds});
}

}  // namespace
}  // namespace corvid
