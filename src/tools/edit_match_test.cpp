/*
 * Checks apply_edits() with fixed cases for exact and loose matches, with ten thousand random
 * texts, and with refusals and their messages. The cases go through edit(), which turns a result
 * or an error into one string, so both are stated alike. The random test builds a file and a
 * model's memory of it side by side, then compares the outcome with the expected text: byte for
 * byte after an exact match, without the blanks at line ends after a loose one.
 */
#include "tools/edit_match.h"

#include <gmock/gmock.h>

#include <random>

#include "base/text.h"

namespace corvid {
namespace {

// An error's text begins with its kind, as in "invalid: ", and ends with "(path: f)" if the error
// has a path.
std::string edit(const std::string& content, std::vector<ReplaceEditJson> edits) {
  const auto result = apply_edits(content, std::move(edits), "f");
  return result ? *result : result.error().text();
}

TEST(ApplyEdits, ChangesWhatItIsToldAndNothingElse) {
  // The edits come in another order than their places. " two" begins at 3, where "one" ends, and
  // edits that merely touch don't overlap.
  EXPECT_EQ(edit("one two\nthree\n", {{"three", "3"}, {"one", "1"}, {" two", ""}}), "1\n3\n");
  // Line breaks are unified in both texts of an edit: "\r\n" in the old one, and a lone "\r" in
  // the new one.
  EXPECT_EQ(edit("a\nb\nc\n", {{"a\r\nb", "x\ry"}}), "x\ny\nc\n");
  // The ligature U+FB01 matches "fi" in the loose form, and that line loses its two blanks at the
  // end. The second edit is exact, so the blanks before its line feed and behind its letter stay.
  EXPECT_EQ(edit("\u2018a\u2019 \n\u201Cb\u201D\u2014\uFB01  \n\u2018c\u2019 \nd ",
                 {{"\"b\"-fi", "B"}, {"\nd", "\nD"}}),
            "\u2018a\u2019 \nB\n\u2018c\u2019 \nD ");
  // The match touches the lines of x and y, so the blanks behind x go, while z lies outside and
  // keeps its own.
  EXPECT_EQ(edit("x  \ny\nz \n", {{"x\ny", "X"}}), "X\nz \n");
}

// A loose match is found in normalised text but replaced in the file's own, so the characters
// beside it have to come out with their original bytes.
TEST(ApplyEdits, KeepsWhatStandsBesideALooseMatch) {
  struct Case {
    const char* content;
    std::vector<ReplaceEditJson> edits;
    const char* edited;
  };
  // In the third case U+00BD reads as 1, U+2044, 2 in the loose form. "2 cup" begins inside the
  // first one, which is therefore written out and keeps its 1 and U+2044, while the second one
  // stays a single character.
  const Case cases[] = {
      {"area = \"10 m\u00B2\"; let a = 1;\nb \nc",
       {{"let a = 1", "let a = 2"}, {"b\nc", "B"}},
       "area = \"10 m\u00B2\"; let a = 2;\nB"},
      {"\uFF08\u00BD\uFF09 \u2018a\u2019 \u2026  \n", {{"'a'", "b"}}, "\uFF08\u00BD\uFF09 b \u2026\n"},
      // What a match cuts in two can't stay as it was. Two may share it.
      {"\u00BD cup, \u00BD", {{"2 cup", "3 cups"}}, "1\u20443 cups, \u00BD"},
      {"a\u00BDb", {{"a1", "A"}, {"2b", "B"}}, "A\u2044B"},
      // Blanks at the old text's end are replaced with it, and stay where only the file has them.
      {"    foo()  \n    bar()\n", {{"foo()\n    ", "baz()\n    "}}, "    baz()\n    bar()\n"},
      {"it\u2019s fine", {{"it's ", "it is "}}, "it is fine"},
      {"it\u2019s, fine", {{"it's ", "it is"}}, "it is, fine"},
      {"a, \n\u2018b\u2019", {{"\n'b'", "b"}}, "a, b"},
      {"\u2018a\u2019 b \nc", {{"'a'", "A"}, {"\nc", "C"}}, "A b C"},
      // Signs that belong to the letter before them; exact matches that end in the blanks that go.
      {"e\u0301 \u2018e\u0301\u2019 x \t\ny", {{"'\u00E9'", "f"}, {"x \t\n", "X\n"}}, "e\u0301 f X\ny"},
  };
  for (const auto& [content, edits, edited] : cases) EXPECT_EQ(edit(content, edits), edited);
  // One edit takes all of U+00BD and the other its first digit, so they collide. The message names
  // them in the order of their places, hence edits[1] first.
  EXPECT_THAT(edit("a\u00BDb", {{"\u00BDb", "B"}, {"a1", "A"}}),
              testing::HasSubstr("edits[1] and edits[0] overlap"));
}

// Puts a line feed behind the last line too, so its result is only fit for comparison with another
// one from here.
std::string without_end_blanks(std::string_view text) {
  std::string result;
  for (const std::string_view line : split(text, '\n')) result.append(trim_end(line)) += '\n';
  return result;
}

TEST(ApplyEdits, ChangesNothingBesideTenThousandRandomTexts) {
  // The signs of a list share one loose form. The last list is special: the file gets the bare
  // line feed, and only the remembered text may have a blank before it.
  const std::vector<std::vector<std::string>> signs{{" ", "\u00A0", "\u2003", "\u3000"},
                                                    {"'", "\u2018", "\u2019"},
                                                    {"\"", "\u201C", "\u201D"},
                                                    {"-", "\u2013", "\u2014", "\u2212"},
                                                    {"\t"},
                                                    {"\n", " \n"}};
  // The fixed seed gives the same texts in each run, so a failure can be repeated.
  std::mt19937 random(1);
  const auto one_of = [&](const auto& list) { return list[random() % list.size()]; };
  size_t exact = 0, loose = 0;
  // Counts only texts that were tried; rounds skipped for want of a letter don't shorten the test.
  while (exact + loose < 10000) {
    // As in the file, and as a model remembers it.
    std::vector<std::pair<std::string, std::string>> pieces;
    // Each letter comes once, with up to four signs before it, so an old text that holds a letter
    // has a single place.
    for (char letter = 'a'; letter <= 'j'; ++letter) {
      for (size_t count = random() % 5; count > 0; --count) {
        const auto& look_alikes = one_of(signs);
        const std::string sign = look_alikes.back() == " \n" ? "\n" : one_of(look_alikes);
        pieces.emplace_back(sign, random() % 4 == 0 ? one_of(look_alikes) : sign);
      }
      pieces.emplace_back(std::string(1, letter), std::string(1, letter));
    }
    // The size never reaches past the end: at the last piece it is 1 + random() % 1, which is 1.
    const size_t begin = random() % pieces.size(),
                 size = 1 + random() % std::min<size_t>(8, pieces.size() - begin);
    std::string before, there, old_text, after;
    for (size_t i = 0; i < pieces.size(); ++i) {
      const auto& [written, remembered] = pieces[i];
      (i < begin ? before : i < begin + size ? there : after) += written;
      // More blanks at its start would belong to what stands before.
      if (i >= begin && i < begin + size)
        old_text += written == "\n" && trim(old_text).empty() ? written : remembered;
    }
    // A blank that the file doesn't have at this line end. place() looks for it first, then
    // searches again without it.
    if (after.starts_with('\n') && random() % 4 == 0) old_text += ' ';
    if (old_text.find_first_of("abcdefghij") == std::string::npos) continue;  // may stand elsewhere as well
    // No piece contains "<", so the outcome always differs from the content and can't be refused
    // as identical.
    const std::string content = before + there + after, expected = before + "<new> " + after;
    const std::string edited = edit(content, {{old_text, "<new> "}});
    // This is the question place() asks first, so it tells which kind of match was made.
    if (content.find(old_text) != std::string::npos) {
      ++exact;
      ASSERT_EQ(edited, expected);
    } else {
      ++loose;
      // The lines that it touches lose the blanks at their end.
      ASSERT_EQ(without_end_blanks(edited), without_end_blanks(expected)) << Json(content) << Json(old_text);
      // The comparison above can't see blanks at line ends; the length shows that they haven't
      // become more in sum.
      ASSERT_LE(edited.size(), expected.size()) << Json(content) << Json(old_text);
    }
  }
  // Keeps the test meaningful if the signs or chances change: both kinds of match must still be
  // well represented.
  EXPECT_GT(std::min(exact, loose), 3000);
}

TEST(ApplyEdits, RefusesWhatIsNotClear) {
  const std::string not_found =
      " The old text must match exactly including all whitespace and newlines. (path: f)";
  const std::string ambiguous =
      " The text must be unique \u2014 include more surrounding context to disambiguate.\nMatching locations "
      "(line "
      "labels are diagnostic; do not include them in oldText):\n";
  const std::string closing =
      "Read the intended region and include enough surrounding text to make oldText unique before retrying. "
      "(path: f)";
  struct Case {
    std::string content;
    std::vector<ReplaceEditJson> edits;
    std::string error;
  };
  // One exact place isn't enough: "a \n" stands once in "a \nb\na\n", but its loose form "a\n"
  // stands twice. In the last case the blanks after the final line feed vanish in the loose form,
  // which leaves two line bounds against three.
  const Case cases[] = {
      {"a", {{"b", ""}}, "not_found: Could not find the exact text in f." + not_found},
      {"a", {{"a", "b"}, {"b", ""}}, "not_found: Could not find edits[1] in f." + not_found},
      // Another indentation than that of the file would add up with it.
      {"\tfoo() \n\tbar()",
       {{"foo()\n  ", "baz()\n  "}},
       "not_found: Could not find the exact text in f." + not_found},
      {"a", {{"", "b"}}, "invalid: oldText must not be empty in f. (path: f)"},
      {"a", {{"a", "b"}, {"", ""}}, "invalid: edits[1].oldText must not be empty in f. (path: f)"},
      {"abc",
       {{"bc", ""}, {"ab", ""}},
       "invalid: edits[1] and edits[0] overlap in f. Merge them into one edit or target disjoint regions. "
       "(path: f)"},
      {"a",
       {{"a", "a"}},
       "invalid: No changes made to f. The replacement produced identical content. This might indicate an "
       "issue "
       "with special characters or the text not existing as expected. (path: f)"},
      {"x = 1\ny = 2\nx = 1\n",
       {{"x = 1", ""}},
       "invalid: Found 2 occurrences of the text in f." + ambiguous +
           "Match 1 at line 1:\n1: x = 1\n2: y = 2\nMatch 2 at line 3:\n2: y = 2\n3: x = 1\n4: \n" + closing},
      {"a \nb\na\n",
       {{"a \n", ""}, {"b", ""}},
       "invalid: Found 2 occurrences of edits[0] in f." + ambiguous +
           "Match 1 at line 1:\n1: a \n2: b\nMatch 2 at line 3:\n2: b\n3: a\n4: \n" + closing},
      // A letter is another one with its accent.
      {"cafe\u0301 cafe",
       {{"cafe", ""}},
       "invalid: Found 2 occurrences of the text in f." + ambiguous +
           "Match 1 at line 1:\n1: cafe\u0301 cafe\nMatch 2 at line 1:\n1: cafe\u0301 cafe\n" + closing},
      // White space alone is ambiguous as well.
      {"a\tb\tc",
       {{"\t", " "}},
       "invalid: Found 2 occurrences of the text in f." + ambiguous +
           "Match 1 at line 1:\n1: a\tb\tc\nMatch 2 at line 1:\n1: a\tb\tc\n" + closing},
      {"\u2018a\u2019\n  ",
       {{"'a'", "b"}},
       "invalid: Cannot preserve unchanged lines because the base content has a different line count."},
  };
  for (const auto& [content, edits, error] : cases) EXPECT_EQ(edit(content, edits), error);

  // Goes past both limits of the list: seven places where five are shown, and a line of 300
  // characters where 200 are.
  const std::string many = edit(std::string(300, 'y') + "\n" + std::string(7, 'x'), {{"x", ""}});
  EXPECT_THAT(many,
              testing::AllOf(testing::HasSubstr("Found 7 occurrences"),
                             testing::HasSubstr("\n1: " + std::string(200, 'y') + " [line truncated]\n"),
                             testing::HasSubstr("Match 5 at line 2:"),
                             testing::HasSubstr("\n[More matches omitted; use read")));
  EXPECT_THAT(many, testing::Not(testing::HasSubstr("Match 6")));
}

}  // namespace
}  // namespace corvid
