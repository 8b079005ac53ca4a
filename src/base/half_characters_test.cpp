#include "base/half_characters.h"

#include <gmock/gmock.h>

#include <vector>

namespace corvid {
namespace {

TEST(HalfCharacters, AreJoinedWhereOneTextGoesOnInTheNext) {
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{R"({"a":"x\ud83d"})", R"({"a":"\uDE00y"})"}, R"({"a":"x"}{"a":"\ud83d\uDE00y"})"},
      {{R"(["\ud83d"])", R"([1])", R"(["\ude00\ud83d"])", R"(["\ude01"])"},
       R"([""][1]["\ud83d\ude00"]["\ud83d\ude01"])"},
      // Neither is at the end of its text.
      {{R"(["\ud83dx"])", R"(["\ude00"])"}, R"(["\ud83dx"]["\ude00"])"},
      {{R"(["\ud83d"])", R"(["\"\ude00"])"}, R"([""]["\"\ude00"])"},
      // JSON within a text, and whole characters.
      {{R"(["\\ud83d"])", R"(["\\ude00\ud83d\ude00"])"}, R"(["\\ud83d"]["\\ude00\ud83d\ude00"])"},
  };
  for (const auto& [pieces, expected] : cases) {
    HalfCharacters halves;
    std::string joined;
    for (const std::string& piece : pieces) joined += halves.join(piece);
    EXPECT_EQ(joined, expected);
  }
}

}  // namespace
}  // namespace corvid
