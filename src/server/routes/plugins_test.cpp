/*
 * Posts JSON to the plugin routes and compares the answers, for refused requests first and then
 * for a switch of several packages at once. Both tests rest on a project that lies within the
 * allowed roots but has not been trusted, so checking it works while changing its packages is
 * refused.
 */
#include "server/routes/routes_fixture.h"

namespace corvid::server {
namespace {

class PluginRoutesTest : public RoutesTest {
 protected:
  // Gives the project one package, ./own, and opens its folder to the routes. Trust is left out on
  // purpose, as the expected 403 answers depend on it.
  PluginRoutesTest() {
    EXPECT_TRUE(write_file(folder / "project/.nimbo/settings.json", R"({"packages":["./own"]})"));
    add_allowed_root(state.workspace_roots, folder / "project");
  }
};

TEST_F(PluginRoutesTest, RefuseWhatCannotBeDone) {
  const std::string project = folder / "project";
  // Each case holds what follows "plugins" in the path, the body and the whole answer. The body is
  // printed on a mismatch to tell which case failed.
  const std::array<std::string, 3> cases[] = {
      {"", R"({"action":"install"})", R"(400 {"error":"source is required"})"},
      {"", R"({"action":"install","scope":"project"})",
       R"(400 {"error":"cwd is required for a project package"})"},
      {"", R"({"action":"remove","packages":[]})",
       R"(400 {"error":"packages is only supported by enable and disable"})"},
      {"", R"({"action":"enable","packages":"x"})",
       R"(400 {"error":"packages must be a list of { source, scope }"})"},
      {"", R"({"action":"fly","source":"a"})", R"(400 {"error":"Invalid action"})"},
      {"", R"([1])", R"(400 {"error":"source is required"})"},
      {"", R"({"action":"enable","source":"a"})", R"(400 {"error":"Package is not configured"})"},
      {"", R"({"action":"disable","source":"./own","scope":"project","cwd":")" + project + "\"}",
       R"(403 {"error":"Project resources must be trusted before modifying project plugins"})"},
      {"/check", R"({"cwd":1})", R"(400 {"error":"cwd required"})"},
      {"/check", R"({"cwd":"/usr"})", R"(403 {"error":"Access denied"})"},
      {"/check", R"({"cwd":")" + project + "\"}", R"(200 {"updates":[]})"},
      {"/check", R"({"source":"git:x","scope":"global","cwd":")" + project + "\"}",
       R"(404 {"error":"Configured package not found"})"},
      {"/check", R"({"source":"./a","scope":"user","cwd":")" + project + "\"}",
       R"(200 {"updates":[{"source":"./a","scope":"user","displayName":"./a","type":"git",)"
       R"("state":"unsupported"}]})"},
  };
  for (const auto& [path, body, answer] : cases)
    EXPECT_EQ(ask("POST", "plugins" + path, body), answer) << body;
}

TEST_F(PluginRoutesTest, SwitchSeveralAndAnswerTheList) {
  ASSERT_TRUE(write_file(folder / "agent/settings.json", R"({"packages":["./a"]})"));
  // Names ./a twice, once as an array with "user" and once as an object with "global". Both mean
  // the same package, so results has one entry for it.
  const std::string answer = ask(
      "POST", "plugins",
      R"({"action":"disable","packages":[["./a","user"],{"source":"./a","scope":"global"},["./own","project"]]})");
  // The refused ./own must not keep ./a from being disabled.
  EXPECT_THAT(answer, testing::HasSubstr(R"("state":"disabled"})"));
  EXPECT_THAT(answer,
              testing::EndsWith(
                  R"("results":[{"source":"./a","scope":"global"},{"source":"./own","scope":"project",)"
                  R"("error":"Project resources must be trusted before modifying project plugins"}]})"));
}

}  // namespace
}  // namespace corvid::server
