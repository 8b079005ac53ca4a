/*
 * Checks the diff against a slower computation on random texts, then its two renderings, a large
 * input and cancelling. Applying the changes to the old random text must give the new one, and the
 * number of kept lines must equal the longest common subsequence, so that no shorter diff exists.
 */
#include "tools/line_diff.h"

#include <gmock/gmock.h>

#include <random>

namespace corvid {
namespace {

// The result holds views into both texts, so temporaries passed here last only for the statement
// that uses it.
LineDiff diff(std::string_view old_text, std::string_view new_text) {
  return diff_lines(old_text, new_text, CancelToken::none()).value();
}

std::string numbers(int first, int last) {
  std::string text;
  for (; first <= last; ++first) text += fmt::format("{}\n", first);
  return text;
}

// Keeps one row of the usual table: `above` is the entry for the previous old line, `corner` the
// one left of that. For a, b against b, a the row goes from 0 0 1 to 0 1 1, which gives 1.
size_t longest_common(const LineDiff& diff) {
  std::vector<size_t> best(diff.new_lines.size() + 1);
  for (const auto& line : diff.old_lines)
    for (size_t j = 0, corner = 0; j < diff.new_lines.size(); ++j) {
      const size_t above = best[j + 1];
      best[j + 1] = line == diff.new_lines[j] ? corner + 1 : std::max(above, best[j]);
      corner = above;
    }
  return best.back();
}

TEST(LineDiff, FindsTheFewestChanges) {
  std::mt19937 random(1);
  const auto random_text = [&](int letters) {
    std::string text;
    for (int size = random() % 40; size > 0; --size) text.append(1, 'a' + random() % letters).append("\n");
    if (random() % 4 == 0) text += "end";
    return text;
  };
  for (int round = 0; round < 2000; ++round) {
    const std::string old_text = random_text(2 + round % 9), new_text = random_text(2 + round % 9);
    const LineDiff result = diff(old_text, new_text);
    std::string patched;
    size_t kept = 0, old_line = 0;
    const auto keep = [&](size_t end) {
      for (; old_line < end; ++old_line, ++kept) patched += result.old_lines[old_line];
    };
    for (const LineChange& change : result.changes) {
      keep(change.old_begin);
      for (size_t i = change.new_begin; i < change.new_end; ++i) patched += result.new_lines[i];
      old_line = change.old_end;
    }
    keep(result.old_lines.size());
    ASSERT_EQ(patched, new_text);
    ASSERT_EQ(kept, longest_common(result)) << old_text << "---\n" << new_text;
  }
}

TEST(LineDiff, ShowsChangesWithTheirSurroundings) {
  // Lines carry their line feeds, so the last `c` counts as changed too.
  const LineDiff small = diff("a\nb\nc\n", "a\nB\nc");
  EXPECT_EQ(render_line_diff(small, 4), " 1 a\n-2 b\n-3 c\n+2 B\n+3 c");
  EXPECT_EQ(render_patch(small, "x.txt", 4),
            "--- x.txt\n+++ x.txt\n@@ -1,3 +1,3 @@\n a\n-b\n-c\n+B\n+c\n\\ No newline at end of file\n");

  // Eight equal lines between two changes are all shown, nine are too many.
  const std::string old_text = numbers(1, 30);
  const std::string new_text =
      numbers(1, 4) + "x\n" + numbers(6, 13) + numbers(15, 23) + "y\n" + numbers(24, 30);
  const LineDiff large = diff(old_text, new_text);
  EXPECT_EQ(render_line_diff(large, 4),
            "  1 1\n  2 2\n  3 3\n  4 4\n- 5 5\n+ 5 x\n  6 6\n  7 7\n  8 8\n  9 9\n 10 10\n 11 11\n 12 12\n"
            " 13 13\n-14 14\n 15 15\n 16 16\n 17 17\n 18 18\n    ...\n 20 20\n 21 21\n 22 22\n 23 23\n+23 y\n"
            " 24 24\n 25 25\n 26 26\n 27 27\n    ...");
  EXPECT_THAT(render_patch(large, "x", 4), testing::AllOf(testing::HasSubstr("\n@@ -1,18 +1,17 @@\n"),
                                                          testing::HasSubstr("\n@@ -20,8 +19,9 @@\n")));
  EXPECT_THAT(render_patch(diff("", "a\n"), "x", 4), testing::HasSubstr("\n@@ -0,0 +1 @@\n+a\n"));
  EXPECT_EQ(render_patch(diff("a\n", "a\n"), "x", 4) + render_line_diff(diff("a\n", "a\n"), 4), "");
}

TEST(LineDiff, IsQuickWhereNothingIsLeftAndStopsWhereItIsSlow) {
  // No line is in both texts, so all are marked before the search, which has nothing left to do.
  EXPECT_EQ(diff(numbers(1, 50'000), numbers(50'001, 100'000)).changes.size(), 1u);
  CancelToken cancel;
  cancel.cancel();
  // Both lines are common but neither end matches, so the search has to start, and there it sees
  // the token.
  EXPECT_FALSE(diff_lines("a\nb\n", "b\na\n", cancel));
}

}  // namespace
}  // namespace corvid
