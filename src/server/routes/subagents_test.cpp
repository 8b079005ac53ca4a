#include "server/routes/routes_fixture.h"

namespace corvid::server {
namespace {

class SubagentRoutesTest : public RoutesTest {
 protected:
  SubagentRoutesTest() {
    EXPECT_TRUE(create_folders(folder / "project"));
    add_allowed_root(state.workspace_roots, folder / "project");
  }
  /// A request's body with the project in it.
  std::string of_project(std::string_view rest) const {
    return fmt::format(R"({{"cwd":"{}",{}}})", folder / "project", rest);
  }
};

TEST_F(SubagentRoutesTest, AnswerAndRefuse) {
  const std::string rest = R"("name":"x","enabled":false,"profile":{"name":"x"})";
  const struct {
    std::string method, path, body, answer;
  } cases[] = {
      {"GET", "settings", "", R"(200 {"enabled":false,"maxConcurrent":10})"},
      {"PUT", "settings", R"({"maxConcurrent":"4"})",
       R"(400 {"error":"enabled or maxConcurrent is required"})"},
      {"PUT", "settings", R"({"enabled":true,"maxConcurrent":40})",
       R"(400 {"error":"maxConcurrent must be an integer between 1 and 32"})"},
      {"PUT", "settings", R"({"enabled":"yes","maxConcurrent":3})",
       R"(200 {"enabled":true,"maxConcurrent":3})"},
      {"POST", "profiles", R"({"cwd":"/nowhere"})", R"(400 {"error":"Valid cwd required"})"},
      {"POST", "profiles", R"({"cwd":"/usr"})", R"(403 {"error":"Access denied"})"},
      {"POST", "profiles", of_project(rest + R"(,"scope":"Global")"),
       R"(400 {"error":"scope must be global or project"})"},
      {"PATCH", "profiles", of_project(rest + R"(,"scope":"global")"),
       R"(404 {"error":"Agent profile not found"})"},
      {"DELETE", "profiles", of_project(rest + R"(,"scope":"project")"), R"(200 {"ok":true})"},
  };
  for (const auto& [method, path, body, answer] : cases)
    EXPECT_EQ(ask(method, "subagents/" + path, body), answer) << body;
  EXPECT_THAT(ask("POST", "subagents/profiles", of_project(rest + R"(,"scope":"project")")),
              testing::StartsWith(R"(200 {"profile":{"name":"x","displayName":"x")"));
  EXPECT_THAT(ask("GET", "subagents/profiles", "", "cwd=" + (folder / "project")),
              testing::HasSubstr(R"("scope":"project","filePath":")"));
}

}  // namespace
}  // namespace corvid::server
