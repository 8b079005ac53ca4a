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

TEST(Json, HalvesOfCharactersAreReplaced) {
  const std::pair<const char*, const char*> cases[] = {
      {R"(["cut \ud83d"])", R"(["cut �"])"},
      {R"(["cut \ud83d…","\ude00é","\ud83d"])", R"(["cut �…","�é","�"])"},
      {R"({"\uDE00\ud83d\ude00":"\ud83d\ud83d\uDE00x\ud83d\n\ud83d\u0041"})", R"({"�😀":"�😀x�\n�A"})"},
      {R"(["\\ud83d","\ud83d"])", R"(["\\ud83d","�"])"},
  };
  for (const auto& [text, whole] : cases) EXPECT_EQ(write_json(parse_json(text).value_or(Json())), whole);
  EXPECT_EQ(parse_json(R"(["\ud83d",x])").error().message, "expected value at line 1 column 11");
}

TEST(Json, ErrorsSayWhatAndWhere) {
  const std::pair<std::string, const char*> cases[] = {
      {"", "EOF while parsing a value at line 1 column 0"},
      {"{\"a\":\n tru]", "expected value at line 2 column 2"},
      {"{} x", "trailing characters at line 1 column 4"},
      {R"({"a" 1})", "expected `:` at line 1 column 6"},
      {R"({"a":1 "b":2})", "expected `,` or `}` at line 1 column 8"},
      {"[1 2]", "expected `,` or `]` at line 1 column 4"},
      {"[{},]", "trailing comma at line 1 column 5"},
      {R"({"a":[]},})", "trailing characters at line 1 column 9"},
      {R"({"a":[],})", "trailing comma at line 1 column 9"},
      {"{a:1}", "key must be a string at line 1 column 2"},
      {"[1.x]", "invalid number at line 1 column 4"},
      {"[truex]", "expected `,` or `]` at line 1 column 6"},
      {R"(["a\x"])", "invalid escape at line 1 column 5"},
      {"[\"a\xFF\"]", "invalid UTF-8 at line 1 column 4"},
      {"\"\xF1\"]", "invalid UTF-8 at line 1 column 2"},
      {R"(["a\"])", "EOF while parsing a string at line 1 column 6"},
      {R"({"a":)", "EOF while parsing a value at line 1 column 5"},
      {R"({"a")", "EOF while parsing an object at line 1 column 4"},
      {"[[1]", "EOF while parsing a list at line 1 column 4"},
      {"1e999", "number out of range at line 1 column 5"},
      {std::string(129, '['), "recursion limit exceeded at line 1 column 129"},
      {std::string(100'000'000, '['), "recursion limit exceeded at line 1 column 129"},
  };
  for (const auto& [text, message] : cases) {
    const auto result = parse_json(text);
    ASSERT_FALSE(result) << message;
    EXPECT_EQ(result.error().message, message);
  }
  EXPECT_TRUE(parse_json(std::string(128, '[') + std::string(128, ']')));
}

TEST(Json, RepeatedKeysAreFound) {
  std::vector<std::string> repeated;
  const auto json =
      parse_json(R"( {"a":1, "b" : {"x":["}"],"x":2}, "\u0061":3})", {.repeated_keys = &repeated});
  EXPECT_EQ(write_json(json.value()), R"({"a":3,"b":{"x":2}})");
  EXPECT_THAT(repeated, testing::ElementsAre("a"));

  const auto refused = parse_json(R"({"b":[{"x":1,"x":2}]})", {.refuse_repeated_keys = true});
  ASSERT_FALSE(refused);
  EXPECT_THAT(refused.error().message, testing::StartsWith("duplicate field `x` at line 1 column"));
}

}  // namespace
}  // namespace corvid
