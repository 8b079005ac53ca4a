/*
 * Calls the write tool through a fixture with JSON arguments and compares both its answer and the
 * file left on disk. Failures come back as text as well: "validation error" for arguments that
 * don't fit, "tool error" with a kind for work that failed. The last test writes nothing and asks
 * which file a call would reach.
 */
#include <gmock/gmock.h>

#include "tools/tool_fixture.h"

namespace corvid {
namespace {

TEST(WriteTool, WritesExactlyWhatItIsGiven) {
  ToolFixture project;
  // The "@" isn't part of the file's name, but the answer repeats the path as it was given.
  EXPECT_EQ(project.call(write_tool, R"({"path":"@docs/plan.txt","content":"a\r\nb"})"),
            "Successfully wrote to @docs/plan.txt");
  EXPECT_EQ(read_file(project.folder / "docs/plan.txt"), "a\r\nb");
  // Arguments may also be a list, in the order path, content. Empty content empties the file; a
  // missing one, as below, is an error.
  EXPECT_EQ(project.call(write_tool, R"(["docs/plan.txt",""])"), "Successfully wrote to docs/plan.txt");
  EXPECT_EQ(read_file(project.folder / "docs/plan.txt"), "");

  EXPECT_EQ(project.call(write_tool, R"({"path":"docs"})"),
            "validation error: write input invalid: missing field `content`");
  EXPECT_THAT(project.call(write_tool, R"({"path":"docs","content":"x"})"),
              testing::StartsWith("tool error: is_directory: "));
  EXPECT_THAT(project.call(write_tool, R"({"path":"docs/plan.txt/x","content":"x"})"),
              testing::StartsWith("tool error: not_directory: "));
  EXPECT_THAT(project.call(write_tool, R"({"path":"../x","content":"x"})"),
              testing::StartsWith("tool error: permission_denied: path is outside the allowed roots"));
  CancelToken cancel;
  cancel.cancel();
  EXPECT_EQ(project.call(write_tool, R"({"path":"x","content":"x"})", cancel),
            "tool error: aborted: operation aborted (path: x)");
}

TEST(WriteTool, MakesFoldersButNotTheProject) {
  ToolFixture project;
  // Writing makes parent folders, so without the tool's own look at the working directory this
  // call would bring the project back with one file in it.
  ASSERT_TRUE(remove_tree(project.folder.path()));
  EXPECT_THAT(project.call(write_tool, R"({"path":"docs/plan.txt","content":"x"})"),
              testing::StartsWith("tool error: not_found: working directory does not exist"));
  EXPECT_FALSE(exists(project.folder.path()));
}

// So that calls that name it differently keep their order.
TEST(WriteTool, ReachesOneFileUnderAnyName) {
  ToolFixture project;
  ASSERT_TRUE(create_folders(project.folder / "real"));
  project.folder.link("real", "link");
  const SharedTool tool = new_builtin_tool(write_tool, project.context);
  const auto reached = [&](const char* path) { return tool->reach({{"path", path}}).file; };
  // The file doesn't exist yet, so the link has to be resolved in the folders above it.
  EXPECT_EQ(reached("link/new.txt"), project.folder / "real/new.txt");
  EXPECT_EQ(reached("@real/../link/new.txt"), project.folder / "real/new.txt");
}

}  // namespace
}  // namespace corvid
