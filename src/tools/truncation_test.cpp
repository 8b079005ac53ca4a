/*
 * Checks how a text is cut to a number of lines and bytes from either end, and how sizes are
 * counted and shown. One table gives the expected head and tail for each text, both folded into a
 * short string so that a row fits on one line. Another test makes the same cuts from a piece of
 * the text and the measured size of the whole, which must give the same JSON.
 */
#include "tools/truncation.h"

#include <gmock/gmock.h>

namespace corvid {
namespace {

std::string repeat(std::string_view text, int count) {
  std::string result;
  while (count-- > 0) result += text;
  return result;
}

// "content|lines kept|why", with a "~" before a partial line.
std::string outline(const TruncationResult& result) {
  std::string text = fmt::format("{}|{}|", result.content, result.output_lines);
  if (result.last_line_partial) text = "~" + text;
  if (!result.truncated) return text + "whole";
  return text + std::string(result.truncated_by ? enum_text(*result.truncated_by) : "");
}

TEST(Truncation, KeepsWholeLines) {
  struct Case {
    const char* text;
    TruncationLimits limits;
    const char* head;
    const char* tail;
  };
  // Limits are lines, then bytes. The newline after the last kept line goes with a cut, so "a\n"
  // in 1 byte gives "a|1|": truncated, but no limit is named because no line was lost. A tail may
  // start inside a line, though not inside a character.
  const Case cases[] = {
      {"", {0, 0}, "|0|whole", "|0|whole"},
      {"a\nb\n", {2, 4}, "a\nb\n|2|whole", "a\nb\n|2|whole"},
      {"a\nb\nc\n", {2, 99}, "a\nb|2|lines", "b\nc|2|lines"},
      {"a\nb\nc", {9, 4}, "a\nb|2|bytes", "b\nc|2|bytes"},
      {"a\n", {9, 1}, "a|1|", "a|1|"},
      {"\n\n\n", {9, 2}, "\n\n|3|", "\n\n|3|"},
      {"long\nb\n", {9, 3}, "|0|bytes", "b|1|bytes"},
      {"a\nlong\n", {9, 3}, "a|1|bytes", "~ong|1|bytes"},
      {"a\nb\xC3\xA4\xC3\xA4", {9, 3}, "a|1|bytes", "~\xC3\xA4|1|bytes"},
  };
  for (const auto& [text, limits, head, tail] : cases) {
    EXPECT_EQ(outline(truncate_head(text, limits)), head) << text;
    EXPECT_EQ(outline(truncate_tail(text, limits)), tail) << text;
  }
  EXPECT_TRUE(truncate_head("long\nb", {9, 3}).first_line_exceeds_limit);
  EXPECT_EQ(truncate_head(repeat("x\n", 2500)).output_lines, 2000u);
}

TEST(Truncation, APartOfATextIsEnough) {
  // Three times 9 bytes and 8 more make 35 bytes in 10 lines, so a limit of 10 or 11 lines cuts
  // nothing.
  const std::string text = repeat("\n\xC3\xA4 123\n\n", 3) + "12345678";
  const TextSize size(text);
  for (uint64_t lines = 1; lines < 12; ++lines) {
    for (uint64_t bytes = 1; bytes < text.size(); ++bytes) {
      const TruncationLimits limits{lines, bytes};
      // The head gets one byte beyond the limit and the tail two; what else was in the text is
      // known from size alone.
      EXPECT_EQ(write_json(to_json(truncate_head(text.substr(0, bytes + 1), size, limits))),
                write_json(to_json(truncate_head(text, limits))));
      EXPECT_EQ(write_json(to_json(truncate_tail(text.substr(text.size() - std::min(text.size(), bytes + 2)),
                                                 size, limits))),
                write_json(to_json(truncate_tail(text, limits))));
    }
  }
}

TEST(Truncation, SizesAddUp) {
  TextSize size;
  // Lines may be split between pieces: these join to "abc\nde\nfghi\n", whose last line has 4
  // bytes without its newline. The "j" then opens a fourth line.
  for (const char* piece : {"ab", "c\n", "", "de\nfgh", "i\n"}) size.add(piece);
  EXPECT_EQ(size.lines(), 3u);
  EXPECT_EQ(size.bytes, 12u);
  EXPECT_EQ(size.last_line(), 4u);
  size.add("j");
  EXPECT_EQ(size.lines(), 4u);
  EXPECT_EQ(size.last_line(), 1u);
}

TEST(Truncation, FormatsSizes) {
  const std::pair<uint64_t, const char*> cases[] = {
      {1023, "1023B"}, {1024, "(1.0)KB"}, {51'200, "(50.0)KB"}, {1'048'576, "(1.0)MB"}};
  for (const auto& [bytes, text] : cases) EXPECT_EQ(format_size(bytes), text);
}

}  // namespace
}  // namespace corvid
