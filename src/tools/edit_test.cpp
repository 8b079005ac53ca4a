#include <gmock/gmock.h>

#include "base/task.h"
#include "tools/tool_fixture.h"

namespace corvid {
namespace {

struct EditTool : testing::Test, ToolFixture {
  void write(std::string_view content) { ASSERT_TRUE(write_file(folder / "f", content)); }
  std::string edit(const std::string& arguments) { return call(edit_tool, arguments); }
};

TEST_F(EditTool, KeepsMarkAndLineBreaks) {
  write("\uFEFFone\r\ntwo\r\nthree\n");
  const auto result = run(edit_tool, R"({"path":"@f","edits":[{"oldText":"two\nthree","newText":"2\n3"}]})");
  ASSERT_TRUE(result) << result.error().text();
  EXPECT_EQ(join_text_parts(result->content, ""), "Successfully replaced 1 block(s) in @f.");
  EXPECT_EQ(write_json(*result->details),
            R"({"diff":" 1 one\n-2 two\n-3 three\n+2 2\n+3 3","patch":"--- @f\n+++ @f\n@@ -1,3 +1,3 @@\n )"
            R"(one\n-two\n-three\n+2\n+3\n","first_changed_line":2})");
  EXPECT_EQ(read_file(folder / "f"), "\uFEFFone\r\n2\r\n3\r\n");
}

TEST_F(EditTool, TakesTheShapesThatModelsSend) {
  const char* shapes[] = {
      R"({"path":"f","edits":"[{\"oldText\":\"a\",\"newText\":\"b\"}] "})",
      R"({"path":"f","edits":"{\"oldText\":\"a\",\"newText\":\"b\"}"})",
      R"({"path":"f","edits":{"oldText":"a","newText":"b"}})",
      R"({"oldText":"a","newText":"b","path":"f"})",
      R"({"path":"f","edits":[],"oldText":"a","newText":"b"})",
  };
  for (const char* arguments : shapes) {
    write("a");
    EXPECT_EQ(edit(arguments), "Successfully replaced 1 block(s) in f.") << arguments;
    EXPECT_EQ(read_file(folder / "f"), "b");
  }
  EXPECT_EQ(edit(R"({"path":"f","edits":"[{"})"),
            "validation error: edit input invalid: invalid type: string \"[{\", expected a sequence");
  EXPECT_EQ(edit(R"({"path":"f","edits":[]})"),
            "tool error: Edit tool input is invalid. edits must contain at least one replacement.");
  EXPECT_EQ(edit(R"({"path":"","oldText":"a","newText":"b"})"),
            "tool error: invalid: Could not edit file: . Path is not a file.");
  EXPECT_THAT(edit(R"({"path":"none","oldText":"a","newText":"b"})"),
              testing::StartsWith("tool error: not_found: "));
}

// Such as a program for browsers without a line break. Its text would weigh more than all of the
// conversation.
TEST_F(EditTool, ShowsNoChangeOfAHugeLine) {
  const std::string line(5'000'000, ' ');
  write(line + "a\n");
  const std::string old_text = std::string(100'000, ' ') + "a";
  const auto result =
      run(edit_tool, write_json(Json{{"path", "f"}, {"oldText", old_text}, {"newText", "b"}}));
  ASSERT_TRUE(result) << result.error().text();
  EXPECT_TRUE(result->details->is_null());
  EXPECT_TRUE(read_file(folder / "f") == line.substr(100'000) + "b\n");
}

// Another session edits the same file through a link.
TEST_F(EditTool, NoEditIsLost) {
  folder.link("f", "link");
  ToolFixture other;
  add_allowed_root(other.roots, folder.path());
  std::string content;
  for (int i = 0; i < 20; ++i) content += fmt::format("<{}>\n", i);
  write(content);
  {
    TaskGroup tasks;
    for (int i = 0; i < 20; ++i)
      (void)tasks.start("edit", [&, i] {
        const std::string path = i % 2 ? folder / "link" : folder / "f";
        (i % 2 ? other : *this)
            .call(edit_tool, fmt::format(R"({{"path":"{}","oldText":"<{}>","newText":"done"}})", path, i));
      });
    tasks.wait();
  }
  EXPECT_THAT(read_file(folder / "f").value(), testing::Not(testing::HasSubstr("<")));
}

}  // namespace
}  // namespace corvid
