#include "core/sessions/search.h"

#include <gtest/gtest.h>

#include "os/temporary_folder.h"

namespace corvid {
namespace {

class SearchTest : public testing::Test {
 protected:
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
  /// The found sessions, each with its words in their surroundings.
  std::string find(std::string_view query) const {
    const auto response = search_sessions(sessions, query, CancelToken::none()).value();
    std::string found;
    for (const auto& hit : response.results)
      found += fmt::format("{}: {}[{}]{}\n", hit.session.id, hit.before, hit.match, hit.after);
    return found;
  }

  const TemporaryFolder folder;
  std::vector<SessionInfo> sessions;
};

TEST_F(SearchTest, FindsWhatWasSaid) {
  add("1", say("user", "the  Quick fox") + say("assistant", "jumps \\\"over\\\" C:\\/dogs"));
  add("2", say("toolResult", "quick") + "damaged quick\n", "A quick title");
  add("3", say("user", "QU\\u0049CK caf\\u00e9"));
  EXPECT_EQ(find("quick"), "3: [QUICK]café\n2: A [quick] title\n1: the[Quick]fox\n");
  EXPECT_EQ(find("quick jumps"), "1: the[Quick]fox\n");
  EXPECT_EQ(find("\"quick fox\""), "1: the[Quick fox]\n");
  EXPECT_EQ(find("CAFÉ"), "3: QUICK[café]\n");
  EXPECT_EQ(find("x\"over"), "");
  EXPECT_EQ(find("C:/dogs"), "1: jumps \"over\"[C:/dogs]\n");
  EXPECT_EQ(find("\"\""), "");
  EXPECT_EQ(find(" "), "");
  EXPECT_FALSE(search_sessions(sessions, std::string(201, 'x'), CancelToken::none()));
}

TEST_F(SearchTest, TakesTheNewestAndSaysWhatIsMissing) {
  for (int i = 100; i < 140; i++) add(std::to_string(i), say("user", "word"));
  const auto found = search_sessions(sessions, "word", CancelToken::none()).value();
  ASSERT_EQ(found.results.size(), 30);
  EXPECT_TRUE(found.truncated);
  for (int i = 0; i < 30; i++) EXPECT_EQ(found.results[i].session.id, std::to_string(139 - i));

  sessions.resize(1);
  EXPECT_FALSE(search_sessions(sessions, "word", CancelToken::none()).value().truncated);
  add("200", std::string(2 << 20, 'x') + "\n" + say("user", "word"));
  const auto long_line = search_sessions(sessions, "word", CancelToken::none()).value();
  EXPECT_EQ(long_line.results.size(), 2);
  EXPECT_TRUE(long_line.truncated);
}

}  // namespace
}  // namespace corvid
