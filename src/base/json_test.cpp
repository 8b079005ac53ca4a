#include "base/json.h"

#include <gmock/gmock.h>

namespace corvid {
namespace {

TEST(Json, ValuesKeepTheirText) {
  for (const char* text : {
           "null",
           "true",
           "-1",
           "0",
           "18446744073709551615",
           "-9223372036854775808",
           "1.0",
           "-0.0",
           "0.0003",
           "0.1",
           "1e300",
           "1.5e-7",
           "123456789012345.6",
           "1000000000000000.0",
           "1e16",
           "0.00001",
           "2.2250738585072014e-308",
           R"("é\n\"\\\u0001")",
           R"({"z":1,"a":{"b":[1,2.5,"x",{}]},"m":[]})",
       })
    EXPECT_EQ(write_json(parse_json(text).value()), text);
}

TEST(Json, PrettyFormIsThatOfSettingsFiles) {
  EXPECT_EQ(write_json_pretty(parse_json(R"({"a":[1,{"b":[]}],"c":{}})").value()),
            "{\n  \"a\": [\n    1,\n    {\n      \"b\": []\n    }\n  ],\n  \"c\": {}\n}");
}

TEST(Json, BytesThatAreNoTextAreReplaced) {
  EXPECT_EQ(write_json(Json("a\xFFz")), "\"a\uFFFDz\"");
}

TEST(Json, ErrorsSayWhatAndWhere) {
  const std::pair<std::string, const char*> cases[] = {
      {"", "EOF while parsing a value at line 1 column 0"},
      {"{\"a\":\n tru]", "expected value at line 2"},
      {"{} x", "trailing characters at line 1 column 4"},
      {std::string(129, '['), "recursion limit exceeded"},
      {std::string(100'000'000, '['), "recursion limit exceeded"},
  };
  for (const auto& [text, message] : cases) {
    const auto result = parse_json(text);
    ASSERT_FALSE(result) << message;
    EXPECT_THAT(result.error().message, testing::StartsWith(message));
  }
  EXPECT_TRUE(parse_json(std::string(128, '[') + std::string(128, ']')));
}

TEST(Json, RepeatedKeysAreFound) {
  std::vector<std::string> repeated;
  const auto json = parse_json(R"({"a":1,"b":{"x":1,"x":2},"a":3})", {.repeated_keys = &repeated});
  EXPECT_EQ(write_json(json.value()), R"({"a":3,"b":{"x":2}})");
  EXPECT_THAT(repeated, testing::ElementsAre("a"));

  const auto refused = parse_json(R"({"b":[{"x":1,"x":2}]})", {.refuse_repeated_keys = true});
  ASSERT_FALSE(refused);
  EXPECT_THAT(refused.error().message, testing::StartsWith("duplicate field `x` at line 1 column"));
}

}  // namespace
}  // namespace corvid
