/*
 * Feeds the same bytes in steps of each possible size and expects the same lines, so that no cut
 * point matters.
 */
#include "base/line_splitter.h"

#include <gmock/gmock.h>

namespace corvid {
namespace {

TEST(LineSplitter, CutsAlikeHoweverTheBytesArrive) {
  // With the limit of 5, "abcde\r\n" just fits and "abcdef" doesn't. Only one "\r" goes before a
  // "\n".
  const std::string_view bytes = "one\n\r\nabcde\r\nabcdef\nabcdefghijklm\n\rx\r\r\nlast";
  for (size_t step = 1; step <= bytes.size(); ++step) {
    std::vector<std::string> lines;
    LineSplitter splitter(
        5, [&](std::string_view line) { lines.emplace_back(line); }, [&] { lines.emplace_back("dropped"); });
    for (size_t at = 0; at < bytes.size(); at += step) splitter.add(bytes.substr(at, step));
    splitter.finish();
    EXPECT_THAT(lines, testing::ElementsAre("one", "", "abcde", "dropped", "dropped", "\rx\r", "last"))
        << step;
  }
}

}  // namespace
}  // namespace corvid
