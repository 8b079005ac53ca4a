/*
 * Feeds text with control sequences to the filter and compares what is left, once for each whole
 * text and once for the same text one character at a time.
 */
#include "tools/control_filter.h"

#include <gmock/gmock.h>

#include "base/text.h"

namespace corvid {
namespace {

TEST(ControlFilter, LeavesTheTextWhereverItIsCut) {
  const std::pair<std::string, std::string> cases[] = {
      {"a\tb\r\nc\b\x01", "a\tb\nc"},
      {"1 %\r\x1B[K2 %\r\r\n3\r", "1 %\r2 %\n3"},
      {"\x1B[1;31mred\x1B[0m", "red"},
      {"\x1B]0;title\aone\x1B]0;title\x1B\\two", "onetwo"},
      {"\x1B(0\x1B)\u00E4q\x1B=x", "qx"},
      {"\u2500\uFF5E\uFFF9note\uFFFB\x7F", "\u2500\uFF5Enote\x7F"},
      {"\x1B]stray\nnext \x1B[3\x1B[32mline", "\nnext line"},
  };
  for (const auto& [text, shown] : cases) {
    EXPECT_EQ(ControlFilter().filter(text), shown);
    // One object takes all the pieces, since a sequence or a carriage return from one call must
    // still count in the next.
    ControlFilter filter;
    std::string joined;
    for (std::string_view rest = text; !rest.empty(); rest.remove_prefix(first_chars(rest, 1).size()))
      joined += filter.filter(first_chars(rest, 1));
    EXPECT_EQ(joined, shown);
  }
}

}  // namespace
}  // namespace corvid
