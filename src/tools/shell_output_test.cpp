#include "tools/shell_output.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "tools/tool_fixture.h"

namespace corvid {
namespace {

struct ShellOutputTest : testing::Test, ToolFixture {
  /// What is left of these pieces; "!" marks those of the errors' stream.
  std::string read(const std::vector<std::string>& pieces) {
    ShellOutput output(*context.env);
    for (const std::string& piece : pieces)
      piece.starts_with('!') ? output.add_errors(piece.substr(1)) : output.add_output(piece);
    output.finish();
    return output.tail().content;
  }
};

TEST_F(ShellOutputTest, WritesOverNothingButBars) {
  const std::string block(5000, 'x');
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      // States begin or end with a return, and may be told at once.
      {{"a\n1 %", "\r2 %", "\r3 %\nb"}, "a\n3 %\nb"},
      {{"Row 1/3\r", "Row 2/3\rRow 3/3\r\n"}, "Row 3/3\n"},
      {{"\r 1/3 |", "\r 2/3 /\r 3/3 -\r\n"}, " 3/3 -\n"},
      {{"Got 1% (1/9)\rGot 2% (2/9)\r", "Got 9, done.\n"}, "Got 9, done.\n"},
      {{"\rGot 9%, 9 KiB/s\rGot 10%, 1 MiB/s\rfailed\n"}, "Got 10%, 1 MiB/s\nfailed\n"},
      {{"\r9 kB, 9 kB/s\r1 MB, 1 MB/s\rfailed\r2 MB, 2 MB/s\n"}, "1 MB, 1 MB/s\nfailed\n2 MB, 2 MB/s\n"},
      // Lines of a file from another system, within others or joined, wherever a piece ends.
      {{"line a,1\r", " end\nline b,2\r end\n"}, "line a,1 end\nline b,2 end\n"},
      {{" 1\r  2\r", "  3%\r  4%\r\n"}, " 1  2  3%  4%\n"},
      {{"\r Name: a\r Size: 1\r\n"}, " Name: a\n Size: 1\n"},
      {{"a,1\ra,", "2\r", "a,3"}, "a,1\na,2\na,3"},
      {{"Total\r50 %\r1/2/24\r"}, "Total\n50 %\n1/2/24"},
      {{block + "a\r", " b\r c\n"}, block + "a b c\n"},
      // What was asked for stands behind a bar, on the same stream or on the other one.
      {{"\r 0{\"name\":", "\r 50\"a\"}\r 99\n"}, " 0{\"name\":\n 99\n"},
      {{"!\r 0", "{\"a\":", "!\r 50", "1", "!\r 99", "!\n", "}"}, "{\"a\":1}\n 99\n"},
      {{"!\r 0", "{}\n", "!\r 99\n", "b\n"}, "{}\n 99\nb\n"},
      {{"!\r 0", "{", "!\r 99\n", "}\n", "b\n"}, "{}\n 99\nb\n"},
      {{"Look... ", "!no such thing\n", "failed\n"}, "Look... no such thing\nfailed\n"},
      {{"\r 0" + block, "\r 99\n"}, " 0" + block + "\n 99\n"},
  };
  for (const auto& [pieces, left] : cases) EXPECT_EQ(read(pieces), left);

  // Only whole lines of the end are shown: the bar would be all.
  std::string line;
  for (int i = 0; i < 20; ++i) line += block;
  EXPECT_TRUE(read({"!\r 0", line, "!\r 99\n", "end"}).ends_with("xend"));
  EXPECT_EQ(read({"!\r 0", line, "!\rfailed\n", "end\n"}), "failed");
  EXPECT_EQ(read({line, "\n", "12\n"}), "12");
  // One that is that long itself is none.
  EXPECT_TRUE(read({"\r1", std::string(60'000, '1'), "22"}).ends_with("122"));
}

}  // namespace
}  // namespace corvid
