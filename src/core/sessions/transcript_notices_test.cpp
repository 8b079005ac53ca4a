/*
 * Runs small sessions through the notice code and compares what comes back as exact JSON. Most
 * checks go the long way: notices_in writes the entries to a session file, reads it back as a
 * SessionView and asks for the notices at a leaf. One check feeds the same messages to
 * EarlierReplies, which must give the same text for a reply that has just ended. The second test
 * covers parents that form a circle and a very long chain.
 */
#include "core/sessions/transcript_notices.h"

#include <gmock/gmock.h>

#include "core/sessions/view.h"
#include "harness/session/file.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

constexpr NoticeSwitches all_on{true, true, true, true};

JsonArray read(std::string_view json) {
  return parse_json(json).value().get_array();
}

// The notices are returned by value, so they outlive the folder, which must stay until the view
// has been read.
TranscriptNotices notices_in(const JsonArray& entries, const std::optional<std::string>& leaf,
                             const NoticeSwitches& wanted) {
  const TemporaryFolder folder;
  std::string lines;
  for (const Json& entry : entries) lines += write_json(entry) + '\n';
  const auto path = create_session_file(folder.path(), {.cwd = "/w", .lines = lines});
  return SessionView::read(path.value()).value().notices(leaf, wanted);
}

// An entry without notices gives an empty text, which differs from the "[]" of an entry whose list
// is empty.
std::string notices_of(const TranscriptNotices& notices, const std::string& id) {
  const auto own = notices.find(id);
  return own == notices.end() ? "" : write_json(own->second);
}

TEST(TranscriptNotices, SayWhatHappened) {
  const JsonArray entries = read(R"([
    {"id": "u", "type": "message", "message": {"role": "user"}},
    {"id": "a", "parentId": "u", "type": "message", "message": {"role": "assistant", "provider": "p", "model": "m",
      "timestamp": 0, "usage": {"input": 0, "output": 1, "cacheRead": 0, "cacheWrite": 30000}}},
    {"id": "t", "parentId": "a", "type": "message", "message": {"role": "toolResult"}},
    {"id": "w", "parentId": "t", "type": "usage", "kind": "cache_warm", "note": "n", "usage": {"cost": {"total": 0.5}}},
    {"id": "b", "parentId": "t", "type": "message", "message": {"role": "assistant", "provider": "p", "model": "m",
      "timestamp": 330000, "usage": {"input": 30000, "output": 1, "cacheRead": 0, "cacheWrite": 0, "cost": {"input": 3}},
      "diagnostics": [{"type": "anthropic_input_transformations", "details": {"transformations": [
        {"type": "thinking_dropped", "reason": "r"}, {"type": "thinking_dropped", "reason": "r"}, {"type": "x"}]}}]}},
    {"id": "c", "parentId": "b", "type": "compaction", "usage": {"input": 1, "output": 2, "cost": {"total": 0.25}}},
    {"id": "d", "parentId": "c", "type": "message", "message": {"role": "assistant", "provider": "p", "model": "m",
      "usage": {"input": 90000, "output": 1, "cacheRead": 0, "cacheWrite": 0},
      "diagnostics": [{"type": "anthropic_input_transformations", "details": {"transformations": [
        {"type": "thinking_dropped"}]}}]}}])");
  // The way from d runs c, b, t, a, so w, which also hangs on t, is off the branch and leaves no
  // notice. Reply d gets none either, though it read nothing from the cache and has dropped
  // thinking, because a compaction stands before it.
  const auto notices = notices_in(entries, "d", all_on);
  EXPECT_EQ(notices.size(), 2);
  // Reply a wrote 30000 tokens to the cache and b read 0 of them. The 330000 ms between the two
  // are 5.5 minutes, expected as 6. The transformation of type x isn't counted.
  EXPECT_EQ(notices_of(notices, "b"),
            R"([{"kind":"cache_miss","missedTokens":30000,"missedCost":3.0,"idleMinutes":6},)"
            R"({"kind":"reasoning_dropped","provider":"anthropic","count":2,"reasons":["r"]}])");
  EXPECT_EQ(notices_of(notices, "c"),
            R"([{"kind":"summary_cost","source":"compaction","tokens":3,"cost":0.25}])");
  // The notice stands beside a, the nearest reply above w, and not beside the tool result that w
  // follows.
  EXPECT_EQ(notices_of(notices_in(entries, "w", all_on), "a"),
            R"([{"kind":"cache_warm","cost":0.5,"note":"n"}])");
  EXPECT_TRUE(notices_in(entries, "w", {}).empty());

  EarlierReplies earlier;
  // The first three entries are those before b that have a message; the fourth, w, has none.
  for (size_t i = 0; i < 3; ++i) earlier.add(entries[i].at("message"));
  EXPECT_EQ(write_json(earlier.notices_of(entries[4].at("message"), all_on)), notices_of(notices, "b"));
}

TEST(TranscriptNotices, TakeLongChainsAndCircles) {
  JsonArray entries = read(R"([{"id": "x", "parentId": "y", "type": "usage", "kind": "cache_warm"},
                               {"id": "y", "parentId": "x", "type": "usage", "kind": "cache_warm"},
                               {"id": "0", "type": "compaction"}])");
  // A walk that called itself for each parent would go 100,000 calls deep here.
  constexpr int count = 100'000;
  for (int i = 1; i < count; ++i)
    entries.push_back(JsonObject{{"id", std::to_string(i)},
                                 {"parentId", std::to_string(i - 1)},
                                 {"type", "usage"},
                                 {"kind", "cache_warm"}});
  const auto notices = notices_in(entries, std::nullopt, all_on);
  // Without a leaf the warm entries of all branches count. The 99,999 in the chain gather at its
  // root, entry 0, while x and y follow each other, reach no such entry and leave nothing.
  ASSERT_EQ(notices.size(), 1);
  EXPECT_EQ(notices.at("0").size(), count - 1);
}

}  // namespace
}  // namespace corvid
