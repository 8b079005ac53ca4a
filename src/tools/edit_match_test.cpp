#include "tools/edit_match.h"

#include <gmock/gmock.h>

namespace corvid {
namespace {

std::string edit(const std::string& content, std::vector<ReplaceEditJson> edits) {
  const auto result = apply_edits(content, std::move(edits), "f");
  return result ? *result : result.error().text();
}

TEST(ApplyEdits, ChangesWhatItIsToldAndNothingElse) {
  EXPECT_EQ(edit("one two\nthree\n", {{"three", "3"}, {"one", "1"}, {" two", ""}}), "1\n3\n");
  EXPECT_EQ(edit("a\nb\nc\n", {{"a\r\nb", "x\ry"}}), "x\ny\nc\n");
  EXPECT_EQ(edit("\u2018a\u2019 \n\u201Cb\u201D\u2014\uFB01  \n\u2018c\u2019 \nd ",
                 {{"\"b\"-fi", "B"}, {"\nd", "\nD"}}),
            "\u2018a\u2019 \nB\n\u2018c\u2019 \nD ");
  EXPECT_EQ(edit("x  \ny\nz \n", {{"x\ny", "X"}}), "X\nz \n");
}

TEST(ApplyEdits, KeepsWhatStandsBesideALooseMatch) {
  struct Case {
    const char* content;
    std::vector<ReplaceEditJson> edits;
    const char* edited;
  };
  const Case cases[] = {
      {"area = \"10 m\u00B2\"; let a = 1;\nb \nc",
       {{"let a = 1", "let a = 2"}, {"b\nc", "B"}},
       "area = \"10 m\u00B2\"; let a = 2;\nB"},
      {"\uFF08\u00BD\uFF09 \u2018a\u2019 \u2026  \n", {{"'a'", "b"}}, "\uFF08\u00BD\uFF09 b \u2026\n"},
      // What a match cuts in two can't stay as it was. Two may share it.
      {"\u00BD cup, \u00BD", {{"2 cup", "3 cups"}}, "1\u20443 cups, \u00BD"},
      {"a\u00BDb", {{"a1", "A"}, {"2b", "B"}}, "A\u2044B"},
      // Signs that belong to the letter before them; exact matches that end in the blanks that go.
      {"e\u0301 \u2018e\u0301\u2019 x \t\ny", {{"'\u00E9'", "f"}, {"x \t\n", "X\n"}}, "e\u0301 f X\ny"},
  };
  for (const auto& [content, edits, edited] : cases) EXPECT_EQ(edit(content, edits), edited);
  EXPECT_THAT(edit("a\u00BDb", {{"\u00BDb", "B"}, {"a1", "A"}}),
              testing::HasSubstr("edits[1] and edits[0] overlap"));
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
  const Case cases[] = {
      {"a", {{"b", ""}}, "not_found: Could not find the exact text in f." + not_found},
      {"a", {{"a", "b"}, {"b", ""}}, "not_found: Could not find edits[1] in f." + not_found},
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
