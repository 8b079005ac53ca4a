#include "harness/frontmatter.h"

#include <gmock/gmock.h>

namespace corvid {
namespace {

TEST(Frontmatter, IsSplitFromTheText) {
  struct Case {
    const char *text, *data, *body;
  };
  const Case cases[] = {
      {"no block\n", "{}", "no block\n"},
      {"---\nname: a\nno end", "{}", "---\nname: a\nno end"},
      {"---\r\nname: a\r\n---\r\n\r\n  body \r\n", R"({"name":"a"})", "body"},
      {"---\n---\nbody", "{}", "body"},
      {"\uFEFF---\nname: a\n---\nbody", R"({"name":"a"})", "body"},
      {"---\n \n----", "{}", "-"},
      {"---\n- 1\n- x\n---", R"([1,"x"])", ""},
      {"---\nflag: true\ntext: \"true\"\nnumber: 1.5\ncode: 007\nnone: ~\nlist: [a, {b: c}]\n---",
       R"({"flag":true,"text":"true","number":1.5,"code":"007","none":null,"list":["a",{"b":"c"}]})", ""},
      {"---\n\"a\\Nb\": \"c\\_ \u2028\"\n---", "{\"a\u0085b\":\"c\u00A0 \u2028\"}", ""},
      {"---\nname: a\ndescription: say \"x\": always\nurl: http://x\n---",
       R"({"name":"a","description":"say \"x\": always","url":"http://x"})", ""},
  };
  for (const auto& [text, data, body] : cases) {
    const auto result = parse_frontmatter(text);
    ASSERT_TRUE(result) << text << result.error().message;
    EXPECT_EQ(write_json(result->data), data);
    EXPECT_EQ(result->body, body);
  }
}

TEST(Frontmatter, TellsWhatIsWrong) {
  EXPECT_THAT(parse_frontmatter("---\nok: 1\nname: [a\n---\n").error().message, testing::HasSubstr("line "));
  std::string bomb = "---\na0: &a0 [x, x, x, x, x, x, x, x, x, x]\n";
  for (int i = 1; i < 10; ++i)
    bomb += fmt::format("a{0}: &a{0} [*a{1}, *a{1}, *a{1}, *a{1}, *a{1}, *a{1}, *a{1}, *a{1}]\n", i, i - 1);
  EXPECT_EQ(parse_frontmatter(bomb + "---").error().message, "more than 10000 values");
  EXPECT_FALSE(parse_frontmatter("---\n&a [*a]\n---"));
  EXPECT_FALSE(parse_frontmatter("---\n" + std::string(100'000, '[') + "\n---"));
}

}  // namespace
}  // namespace corvid
