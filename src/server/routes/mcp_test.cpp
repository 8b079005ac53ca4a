#include "base/text.h"
#include "core/mcp/config.h"
#include "core/settings/trust.h"
#include "server/routes/routes_fixture.h"

namespace corvid::server {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class McpRoutesTest : public RoutesTest {
 protected:
  McpRoutesTest() { add_allowed_root(state.workspace_roots, folder / "work"); }

  std::string change(JsonObject request) { return ask("POST", "mcp", write_json(request)); }
  std::string stored() const {
    return replace_all(replace_all(read_file(mcp_json_path(state.paths)).value_or(""), "\n", ""), " ", "");
  }

  const std::string project = folder / "work/app";
};

TEST_F(McpRoutesTest, ChangeWhatAnActionNames) {
  const auto server = [](const char* command) { return Json{{"command", command}}; };
  EXPECT_THAT(change({{"action", "add"}, {"name", "a"}, {"server", server("x")}}), StartsWith("200 "));
  change({{"action", "add"}, {"name", "b"}, {"config", server("y")}});
  change({{"action", "add"}, {"name", "c"}});
  change({{"action", "add"}, {"name", "a"}, {"server", server("z")}});
  change({{"action", "disable"}, {"servers", {"b", 3, "none"}}, {"name", "a"}});
  change({{"action", "set-exposure"}, {"name", "c"}, {"exposure", "direct"}});
  EXPECT_EQ(
      stored(),
      R"({"mcpServers":{"a":{"command":"z"},"b":{"command":"y","enabled":false},"c":{"exposure":"direct"}}})");
  change({{"action", "remove"}, {"name", "a"}});
  change({{"action", "enable"}, {"name", "b"}});
  EXPECT_EQ(stored(), R"({"mcpServers":{"c":{"exposure":"direct"},"b":{"command":"y","enabled":true}}})");

  EXPECT_EQ(change({{"action", "ADD"}}), R"(400 {"error":"Invalid action"})");
  EXPECT_EQ(change({{"action", "remove"}}), R"(400 {"error":"name is required"})");
  EXPECT_EQ(change({{"scope", "project"}}), R"(400 {"error":"A project server needs the project's cwd"})");
  EXPECT_EQ(change({{"scope", "project"}, {"cwd", "/"}}), R"(403 {"error":"Access denied"})");
  ASSERT_TRUE(write_file(mcp_json_path(state.paths), "{\"mcpServers\": {}} // mine"));
  EXPECT_THAT(change({{"action", "undo"}}), StartsWith("500 "));
  const JsonObject of_project{{"action", "add"}, {"name", "a"}, {"scope", "project"}, {"cwd", project}};
  EXPECT_EQ(change(of_project), R"(404 {"error":"The project's folder is gone"})");
  EXPECT_FALSE(exists(project));
  ASSERT_TRUE(create_folders(project));
  EXPECT_THAT(change(of_project), StartsWith("200 "));
  EXPECT_TRUE(exists(mcp_json_path(project)));
}

TEST_F(McpRoutesTest, ListServersWithoutTheirSecrets) {
  ASSERT_TRUE(write_file(mcp_json_path(state.paths), R"({"mcpServers": {
      "far": {"url": "http://h/", "headers": {"X-Key": "secret"}, "exposure": "hidden"},
      "near": {"command": "npx", "args": ["-y", 5, "$HOME"], "env": {"KEY": "secret"}, "enabled": false}, "odd": 1}})"));
  ASSERT_TRUE(write_file(mcp_json_path(project), "[]"));
  const std::string answer = ask("GET", "mcp", "", "cwd=" + project);
  EXPECT_THAT(answer, Not(HasSubstr("secret")));
  const Json list = parse_json(answer.substr(4)).value();
  std::vector<std::string> servers;
  for (Json server : list.at("servers").as_array()) {
    for (const char* key :
         {"sourcePath", "configKey", "scope", "validated", "commandFields", "variableReferences"})
      server.get_object().erase(key);
    servers.push_back(write_json(server));
  }
  EXPECT_THAT(servers, ElementsAre(HasSubstr(R"("name":"far")"), HasSubstr(R"("envNames":["KEY"])"),
                                   HasSubstr(R"("args":[])")));
  EXPECT_THAT(write_json(list.at("files").at(1).at("problems")), HasSubstr("invalid-shape"));
  EXPECT_EQ(ask("GET", "mcp", "", "cwd=/"), R"(403 {"error":"Access denied"})");
}

TEST_F(McpRoutesTest, TestAndLoginFindTheEntryAlike) {
  ASSERT_TRUE(
      write_file(mcp_json_path(state.paths), R"({"mcpServers": {"a": {"command": "no-such-program"}}})"));
  ASSERT_TRUE(write_file(mcp_json_path(project), "{}"));
  const std::pair<JsonObject, const char*> cases[] = {
      {{{"name", ""}, {"scope", "project"}}, R"(400 {"error":"name is required"})"},
      {{{"name", "b"}}, R"(404 {"error":"MCP server not found"})"},
      {{{"name", "a"}, {"scope", "project"}}, R"(400 {"error":"cwd is required for a project server"})"},
      {{{"name", "a"}, {"scope", "project"}, {"cwd", "/"}}, R"(403 {"error":"Access denied"})"},
      {{{"name", "a"}, {"scope", "project"}, {"cwd", project}},
       R"(403 {"error":"The project is not trusted"})"},
  };
  for (const auto& [body, answer] : cases)
    for (const char* path : {"mcp/test", "mcp/sign-in"})
      EXPECT_EQ(ask("POST", path, write_json(body)), answer);
  EXPECT_THAT(ask("POST", "mcp/test", R"({"name": "a"})"), HasSubstr("could not start the server: "));
  EXPECT_EQ(ask("POST", "mcp/sign-in", R"({"name": "a"})"),
            R"(409 {"error":"Only an HTTP MCP server can sign in with OAuth"})");
  EXPECT_EQ(ask("GET", "mcp/oauth/callback", "", "error=%3Cb%3E&code=1"),
            "200 <h1>Sign-in failed</h1><p>&lt;b&gt;</p>");
  EXPECT_EQ(ask("GET", "mcp/oauth/callback", "", "state=1&code=1"),
            "200 <h1>Sign-in failed</h1><p>This sign-in expired.</p>");
}

}  // namespace
}  // namespace corvid::server
