#include "server/routes/routes_fixture.h"

namespace corvid::server {
namespace {

using SettingsRoutesTest = RoutesTest;

TEST_F(SettingsRoutesTest, AnswerAndRefuse) {
  struct Case {
    const char *method, *path, *body, *answer;
  };
  const Case cases[] = {
      {"GET", "tools/settings", "",
       R"(200 {"isWindows":false,"powerShellEnabled":true,"builtinTools":["read","edit","write","bash"],)"
       R"("codemode":"automatic","codemodeMode":{"value":"on"},"codemodeInlineBudget":{}})"},
      {"PUT", "tools/settings", R"({"builtinTools": ["read", "Bash"]})",
       R"(400 {"error":"builtinTools must list built-in tool names"})"},
      {"PUT", "tools/settings", R"({"builtinTools": [], "codemodeInlineBudget": 7, "codemodeMode": "only"})",
       R"(200 {"isWindows":false,"powerShellEnabled":true,"builtinTools":[],"codemode":"automatic",)"
       R"("codemodeMode":{"value":"only"},"codemodeInlineBudget":{"value":7}})"},
      {"PUT", "notices", R"({"cacheMisses": true})",
       R"(200 {"cacheMisses":true,"cacheWarming":false,"compactionCosts":false,"reasoningDrops":false})"},
      {"PUT", "queue-modes", R"({"followUpMode": "all"})",
       R"(200 {"steeringMode":"one-at-a-time","followUpMode":"all"})"},
      {"PUT", "queue-modes", "[]", R"(400 {"error":"Nothing to change: give steeringMode or followUpMode"})"},
      {"PUT", "http-proxy", R"({"enabled": "yes"})", R"(400 {"error":"enabled must be a boolean"})"},
      {"PUT", "http-proxy", R"({"enabled": true, "httpProxy": " "})",
       R"(400 {"reason":"proxy-required","error":"A proxy URL is required"})"},
      {"PUT", "http-proxy", R"({"enabled": true, "httpProxy": "http://host/?a"})",
       R"(400 {"reason":"invalid-proxy","error":"Invalid proxy URL"})"},
  };
  for (const auto& [method, path, body, answer] : cases) EXPECT_EQ(ask(method, path, body), answer) << body;

  ASSERT_TRUE(write_file(folder / "agent/settings.json", "[]"));
  const std::string damaged = R"({"error":"settings.json is not an object"})";
  EXPECT_EQ(ask("PUT", "notices", R"({"cacheMisses": true})"), "400 " + damaged);
  EXPECT_EQ(ask("PUT", "tools/settings", R"({"enabled": true})"), "500 " + damaged);
  EXPECT_EQ(ask("PUT", "http-proxy", R"({"enabled": false})"), "500 " + damaged);
}

TEST_F(SettingsRoutesTest, TrustIsAskedAndGivenWithinTheWorkspaceOnly) {
  const std::string project = folder / "work/app", query = "cwd=" + project;
  ASSERT_TRUE(write_file(project + "/.nimbo/mcp.json",
                         R"({"mcpServers": {"a": {}, "b": {"enabled": false}, "c": 1}})"));
  EXPECT_EQ(ask("GET", "project-trust"), R"(400 {"error":"cwd is required"})");
  EXPECT_EQ(ask("GET", "project-trust", "", query), R"(403 {"error":"Access denied"})");
  EXPECT_EQ(ask("POST", "project-trust", R"({"cwd": "/"})"), R"(403 {"error":"Access denied"})");

  add_allowed_root(state.workspace_roots, folder / "work");
  const std::string servers = R"("mcpServers":[{"name":"a","enabled":true},{"name":"b","enabled":false}])";
  EXPECT_EQ(ask("GET", "project-trust", "", query),
            R"(200 {"requiresTrust":true,"trusted":false,"decision":null,"decisionPath":null,)"
            R"("inherited":false,"decisionError":null,)" +
                servers + "}");
  EXPECT_EQ(ask("POST", "project-trust", fmt::format(R"({{"cwd": "{}"}})", project)),
            fmt::format(R"(200 {{"requiresTrust":true,"trusted":true,"decision":true,"decisionPath":"{}",)"
                        R"("inherited":false,{}}})",
                        project, servers));
  EXPECT_EQ(ask("GET", "project-trust", "", query + "/none"), R"(404 {"error":"Directory not found"})");
}

}  // namespace
}  // namespace corvid::server
