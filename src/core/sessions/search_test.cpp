/*
 * Checks session search against small session files in a temporary folder, and the cache of said
 * text on its own. In the fixture, add() writes a file and lists it in `sessions`, say() makes the
 * lines for it, and find() runs the search and prints the hits as one string to compare. The
 * fixture's cache lives through a whole test, so a later search may use what an earlier one kept.
 * Expected strings therefore hold for a fresh cache and a used one alike.
 */
#include "core/sessions/search.h"

#include <gtest/gtest.h>

#include "os/temporary_folder.h"

namespace corvid {
namespace {

class SearchTest : public testing::Test {
 protected:
  // The name serves as file name, id and modification time, so the greater string counts as newer:
  // "3" is listed before "2". A failed write ends only this helper, and the session then stays out
  // of the list.
  void add(std::string_view name, std::string_view lines, std::optional<std::string> title = {}) {
    const std::string path = folder / name;
    ASSERT_TRUE(write_file(path, lines));
    sessions.push_back({.path = path, .id = std::string(name), .name = title, .modified = std::string(name)});
  }
  static std::string say(std::string_view role, std::string_view text) {
    return fmt::format(R"({{"type":"message","id":"1","message":{{"role":"{}","content":"{}"}}}})", role,
                       text) +
           "\n";
  }
  /// The found sessions, each with its words in their surroundings. A first search finds the same as later
  /// ones.
  std::string find(std::string_view query) {
    // Runs the query against an empty cache too, so that a result that depends on kept text shows
    // up as a difference.
    SaidTextCache empty;
    const std::string found = find_with(cache, query);
    EXPECT_EQ(find_with(empty, query), found) << query;
    return found;
  }
  // One line for each hit, with the match in square brackets between its surroundings.
  std::string find_with(SaidTextCache& cache, std::string_view query) const {
    const auto response = search_sessions(sessions, query, cache, CancelToken::none()).value();
    std::string found;
    for (const auto& hit : response.results)
      found += fmt::format("{}: {}[{}]{}\n", hit.session.id, hit.before, hit.match, hit.after);
    return found;
  }

  const TemporaryFolder folder;
  std::vector<SessionInfo> sessions;
  SaidTextCache cache;
};

TEST_F(SearchTest, FindsWhatWasSaid) {
  add("1", say("user", "the  Quick fox") + say("assistant", "jumps \\\"over\\\" C:\\/dogs"));
  // Neither the tool's output nor the line that isn't JSON may match, so this session is found by
  // its title alone.
  add("2", say("toolResult", "quick") + "damaged quick\n", "A quick title");
  add("3", say("user", "QU\\u0049CK caf\\u00e9"));
  EXPECT_EQ(find("quick"), "3: [QUICK]café\n2: A [quick] title\n1: the[Quick]fox\n");
  // The two words come from different messages of one session, and the hit shows the first of
  // them.
  EXPECT_EQ(find("quick jumps"), "1: the[Quick]fox\n");
  EXPECT_EQ(find("\"quick fox\""), "1: the[Quick fox]\n");
  EXPECT_EQ(find("CAFÉ"), "3: QUICK[café]\n");
  EXPECT_EQ(find("x\"over"), "");
  EXPECT_EQ(find("C:/dogs"), "1: jumps \"over\"[C:/dogs]\n");
  // A query without any word finds nothing, rather than every session.
  EXPECT_EQ(find("\"\""), "");
  EXPECT_EQ(find(" "), "");
  // A query of 201 characters is an error, not an empty result.
  EXPECT_FALSE(search_sessions(sessions, std::string(201, 'x'), cache, CancelToken::none()));
}

TEST_F(SearchTest, FindsWhatStandsBehindAnEntryThatWasCutOff) {
  for (const char* role : {"user", "toolResult"}) {
    // The five characters taken off are the last letter, the closing quote, two braces and the
    // line break, so the next entry follows on the same line.
    const std::string cut_off = say(role, "Some words");
    add(role, cut_off.substr(0, cut_off.size() - 5) + say("user", "Here I am"));
  }
  EXPECT_EQ(find("am"), "user: Here I[am]\ntoolResult: Here I[am]\n");
}

TEST_F(SearchTest, TellsWhetherAWordWasFoundWhole) {
  add("1", say("user", "the weather station"));
  // at(0) throws where nothing was found, which fails the test instead of reading past the end.
  const auto find_one = [&](std::string_view query) {
    return search_sessions(sessions, query, cache, CancelToken::none()).value().results.at(0);
  };
  // These letters lie inside "weather", so the match has letters on both sides.
  const SessionSearchHit part = find_one("eat");
  EXPECT_TRUE(part.touches_before && part.touches_after);
  const SessionSearchHit whole = find_one("weather");
  EXPECT_FALSE(whole.touches_before || whole.touches_after);
}

TEST_F(SearchTest, TakesTheNewestAndSaysWhatIsMissing) {
  // Forty matching sessions are ten more than the limit of 30 hits. Names of equal length keep the
  // order of strings the same as that of numbers.
  for (int i = 100; i < 140; i++) add(std::to_string(i), say("user", "word"));
  const auto found = search_sessions(sessions, "word", cache, CancelToken::none()).value();
  ASSERT_EQ(found.results.size(), 30);
  EXPECT_TRUE(found.truncated);
  for (int i = 0; i < 30; i++) EXPECT_EQ(found.results[i].session.id, std::to_string(139 - i));

  sessions.resize(1);
  EXPECT_FALSE(search_sessions(sessions, "word", cache, CancelToken::none()).value().truncated);
  // A line of two MiB that holds no entry: the word behind it must still be found, but the
  // response has to say that something was passed over.
  add("200", std::string(2 << 20, 'x') + "\n" + say("user", "word"));
  const auto long_line = search_sessions(sessions, "word", cache, CancelToken::none()).value();
  EXPECT_EQ(long_line.results.size(), 2);
  EXPECT_TRUE(long_line.truncated);
}

TEST_F(SearchTest, ThreadsFindWhatOneAfterAnotherFinds) {
  for (int i = 0; i < 150; i++) {
    std::string lines;
    // Session i holds i % 7 messages, so some are empty, and the numbers in them run from 0 to 5.
    // "3 6" thus finds nothing anywhere.
    for (int n = 0; n < i % 7; n++)
      lines += say(n % 2 ? "assistant" : "user", fmt::format("{} {}", i % 5, n));
    add(std::to_string(1000 + i), lines, i % 11 ? "" : "0 4");
  }
  for (const char* query : {"0 4", "4", "1 5", "3 6"}) {
    std::string expected;
    size_t count = 0;
    // The reference comes from searching each session alone with an empty cache, from the newest
    // to the oldest.
    for (const SessionInfo& session : std::vector(sessions.rbegin(), sessions.rend())) {
      SaidTextCache empty;
      const auto found = search_sessions({session}, query, empty, CancelToken::none()).value().results;
      // The count goes on past 30, while only the first 30 hits are expected in the response.
      if (!found.empty() && ++count <= 30) expected += write_json(to_json(found[0])) + "\n";
    }
    for (int run = 0; run < 3; run++) {  // the last one from what was kept
      const auto response = search_sessions(sessions, query, cache, CancelToken::none()).value();
      std::string found;
      for (const auto& hit : response.results) found += write_json(to_json(hit)) + "\n";
      EXPECT_EQ(found, expected) << query;
      // Exactly 30 hits count as truncated too.
      EXPECT_EQ(response.truncated, count >= 30) << query;
    }
  }
}

TEST_F(SearchTest, KeepsWhatIsSearchedAgain) {
  add("1", say("user", "old"));
  const FileInfo before = file_info(sessions[0].path).value();
  EXPECT_EQ(find("new"), "");
  // One search isn't enough for a text to be kept; the second one stores it.
  EXPECT_FALSE(cache.find(sessions[0].path, before));
  EXPECT_EQ(find("new"), "");
  const auto kept = cache.find(sessions[0].path, before);
  ASSERT_TRUE(kept);
  EXPECT_EQ(find("old"), "1: [old]\n");
  // The same kept text is still there, so the search neither replaced nor dropped it.
  EXPECT_EQ(cache.find(sessions[0].path, before), kept);
  // The file has changed, so the text kept for its earlier state must not answer the next search.
  ASSERT_TRUE(append_file(sessions[0].path, say("user", "new")));
  EXPECT_EQ(find("new"), "1: [new]\n");
}

TEST(SaidTextCacheTest, ForgetsTheOldestFirst) {
  SaidTextCache cache(3400);
  // The name is also the modification time, by which the cache tells old from new.
  const auto keep = [&](std::string_view name, size_t size) {
    const SessionInfo session{.path = std::string(name), .modified = std::string(name)};
    cache.store(session, {}, {.text = std::string(size, 'x')});
  };
  const auto kept = [&] {
    std::string names;
    for (const char* name : {"1", "2", "3", "4"})
      if (cache.find(name, {})) names += name;
    return names;
  };
  // Stored from the newest to the oldest, so that age and order of storing differ.
  for (const char* name : {"3", "2", "1"}) keep(name, 1000);
  EXPECT_EQ(kept(), "123");
  // The texts would come to 4500. Without "1" they are still 3500, and only without "2" do they
  // fit, at 2500.
  keep("4", 1500);
  EXPECT_EQ(kept(), "34");
  // With "2" there would be 3500 again, and as the oldest it is the one that goes.
  keep("2", 1000);
  EXPECT_EQ(kept(), "34");
  // A text larger than the whole limit isn't kept, its earlier one is gone, and "3" doesn't have
  // to make room.
  keep("4", 4000);
  EXPECT_EQ(kept(), "3");
}

}  // namespace
}  // namespace corvid
