/*
 * Checks LineReader with files written on the spot: lines far shorter and far longer than its
 * blocks, and a file that grows after its last line was read.
 */
#include "os/line_reader.h"

#include <gtest/gtest.h>

#include <fstream>

#include "os/temporary_folder.h"

namespace corvid {
namespace {

TEST(LineReader, GivesLinesOfAnyLengthAndTheirPlaces) {
  const TemporaryFolder folder;
  std::vector<std::string> lines;
  // The long ones make the buffer grow while a line is incomplete, the short ones lie together in
  // one block. The size picks the letter, as 3 gives 'd', so that neighbours differ.
  for (const size_t size : {3, 0, 100'000, 16'384, 700'000, 1, 262'144, 5})
    lines.emplace_back(size, 'a' + size % 26);
  // A line feed at the very end must not give another, empty line.
  for (const std::string end : {"", "\n"}) {
    std::string content;
    // Works because the first line isn't empty: the empty second one still gets its separator.
    for (const auto& line : lines) content += (content.empty() ? "" : "\n") + line;
    ASSERT_TRUE(write_file(folder / "file", content + end));

    LineReader reader(open_file(folder / "file").value());
    for (const auto& line : lines) {
      ASSERT_TRUE(reader.next().value());
      EXPECT_TRUE(reader.line() == line) << line.size();
      EXPECT_TRUE(content.compare(reader.offset(), line.size(), line) == 0) << line.size();
    }
    EXPECT_FALSE(reader.next().value());
  }
}

TEST(LineReader, EndsWithALineThatIsStillBeingWritten) {
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  ASSERT_TRUE(write_file(path, "whole\nha"));
  LineReader reader(open_file(path).value());
  ASSERT_TRUE(reader.next().value());
  ASSERT_TRUE(reader.next().value());
  EXPECT_EQ(reader.line(), "ha");
  std::ofstream(path, std::ios::app) << "lf\nnext\n";
  // Reading "ha" without a line feed has set at_end_, so the file isn't asked again.
  EXPECT_FALSE(reader.next().value()) << "Took the rest of a line for a line";
}

}  // namespace
}  // namespace corvid
