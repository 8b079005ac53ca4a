#include "base/json_scratch.h"

#include <gtest/gtest.h>

namespace corvid {
namespace {

TEST(JsonScratch, AgreesWithParseJson) {
  const auto nested = [](size_t depth) { return std::string(depth, '[') + std::string(depth, ']'); };
  const std::string texts[] = {
      R"({"b":1,"a":[true,false,null,{}],"b":{"c":"x"}})",
      R"(["\u0000\ud83d\ude00\n\/","é😀",""])",
      R"(["\ud800"])",
      "[0,-0,-0.0,1.0,0.1,1e300,5e-324,0.30000000000000004,123456789.123456789e-5]",
      "[9223372036854775807,-9223372036854775808,18446744073709551615,18446744073709551616,"
      "-9223372036854775809]",
      "1e999",
      " 7 ",
      "",
      "  ",
      "7 8",
      "[1,]",
      "{\"a\":1",
      "[01]",
      "\"a\nb\"",
      "\"caf\xC3\"",
      "\xEF\xBB\xBF{}",
      nested(128),
      nested(129),
      "[\"" + std::string(100'000, 'x') + "\"]",
      "[1]",
  };
  JsonScratch scratch;
  for (const std::string& text : texts) {
    const auto expected = parse_json(text);
    const auto read = scratch.parse(text);
    ASSERT_EQ(read.has_value(), expected.has_value()) << text;
    if (read)
      EXPECT_EQ(write_json(**read), write_json(*expected)) << text;
    else
      EXPECT_EQ(read.error(), expected.error()) << text;
  }
}

}  // namespace
}  // namespace corvid
