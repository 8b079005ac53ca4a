#include "ai/json_parse.h"

#include <gmock/gmock.h>

#include "ai/tool_arguments.h"
#include "base/task.h"

namespace corvid {
namespace {

TEST(PartialJson, GivesWhatTheTextHoldsSoFar) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"  \n", "{}"},
      {R"( {"a": 1} )", R"({"a":1})"},
      {R"({"a":"text so f)", R"({"a":"text so f"})"},
      {R"({"a":"b,)", R"({"a":"b,"})"},
      {R"([{"a":[1, )", R"([{"a":[1]}])"},
      {R"({"a":12)", R"({"a":12})"},
      {R"({"a":1,"b)", "{}"},
      {R"({"a":1,"b":)", "{}"},
      {R"({"a":tr)", "{}"},
      {R"({"a":1.)", "{}"},
      {"{\"a\":\"one\ntwo\"}", R"({"a":"one\ntwo"})"},
      {"{\"a\":\"one\x01", R"({"a":"one\u0001"})"},
      {R"({"a":"C:\dir\)", R"({"a":"C:\\dir\\"})"},
      {R"({"a":"\u12)", R"({"a":"\\u12"})"},
      {R"({"a":"\u00e4\"")", R"({"a":"ä\""})"},
      {R"("open)", R"("open")"},
      {"{}]", "{}"},
      {"{} {}", "{}"},
  };
  for (const auto& [text, expected] : cases)
    EXPECT_EQ(write_json(parse_partial_json(text)), expected) << text;
}

TEST(ToolArguments, AreReadOnceByWhoeverAsksFirst) {
  const auto arguments = ToolArguments::unfinished(R"({"path":"/et)");
  std::array<const Json*, 4> seen{};
  {
    TaskGroup group;
    for (auto& value : seen) (void)group.start("read", [&, copy = arguments] { value = &copy.value(); });
    group.wait();
  }
  EXPECT_THAT(seen, testing::Each(&arguments.value()));
  EXPECT_EQ(arguments, ToolArguments(parse_json(R"({"path":"/et"})").value()));
  EXPECT_EQ(ToolArguments(), ToolArguments::unfinished(""));
}

}  // namespace
}  // namespace corvid
