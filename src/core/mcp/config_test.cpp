/*
 * Runs the mcp.json code on real files and environment variables: which servers a folder gets
 * before and after trust, which files a change refuses, how references expand, where a program
 * starts, and which exposure rule wins. The tests with files build on ProjectTest for their
 * folders and write step by step, so each expectation depends on the writes and the trust set
 * before it. Variables set with setenv belong to the whole process, and the test of program starts
 * removes its own at the end.
 */
#include "core/mcp/config.h"

#include <gmock/gmock.h>

#include "core/settings/project_fixture.h"
#include "core/settings/trust.h"

namespace corvid {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class McpConfigTest : public ProjectTest {
 protected:
  // The names come out of a std::map, sorted by bytes, so "A" stands before "a" in the
  // expectations.
  std::vector<std::string> names() const {
    std::vector<std::string> names;
    for (const auto& [name, server] : load_mcp_server_configs(paths, project)) names.push_back(name);
    return names;
  }
};

TEST_F(McpConfigTest, AProjectHasItsSayOnceItIsTrusted) {
  EXPECT_THAT(names(), IsEmpty());
  // The file begins with a byte order mark, which mustn't spoil it. "text" is no object, "none"
  // has nothing to connect to, "off" is off and "engine" is for code mode, so these four are
  // missing below. "not off" stays: "false" as a text is no flag, so the default holds.
  write("agent/mcp.json",
        "\xEF\xBB\xBF"
        R"({"mcpServers": {
      "b": {"command": "x"}, "A": {"url": ""}, "a": {"command": "x"}, "text": "x", "none": {"enabled": true},
      "off": {"command": "x", "enabled": false}, "not off": {"command": "x", "enabled": "false"},
      "engine": {"command": "x", "exposure": "codemode"}, "hidden": {"command": "x", "exposure": "hidden"}}})");
  EXPECT_THAT(names(), ElementsAre("A", "a", "b", "hidden", "not off"));
  // Until the project is trusted this file changes nothing. After that, "a" disappears because the
  // entry that replaces it has no command, "b" because it is off, and "own" is added.
  write("repo/app/.nimbo/mcp.json",
        R"({"mcpServers": {"a": {"enabled": true}, "b": {"enabled": false}, "own": {"command": "x"}}})");
  EXPECT_THAT(names(), ElementsAre("A", "a", "b", "hidden", "not off"));
  ASSERT_TRUE(set_trust(paths, project, true));
  EXPECT_THAT(names(), ElementsAre("A", "hidden", "not off", "own"));
  // An array where an object belongs costs the user's servers only; the project's file is read on
  // its own.
  write("agent/mcp.json", "{\"mcpServers\": []}");
  EXPECT_THAT(names(), ElementsAre("own"));
}

TEST_F(McpConfigTest, AChangeLosesNothing) {
  const std::string path = mcp_json_path(paths);
  const auto add = [](JsonObject& servers) -> Result<> {
    servers["new"] = JsonObject();
    return {};
  };
  // The file doesn't exist yet, the one case in which `mcpServers` is made.
  ASSERT_TRUE(change_mcp_servers(path, add));
  EXPECT_EQ(read_file(path), "{\n  \"mcpServers\": {\n    \"new\": {}\n  }\n}\n");
  // Each of these files exists and must be refused with its bytes unchanged: one with a comment
  // that rewriting would lose, one without `mcpServers`, an empty one, and one with the wrong
  // type.
  for (const char* text : {"{\"mcpServers\": {}} // mine", "{\"other\": 1}", "", "{\"mcpServers\": []}"}) {
    ASSERT_TRUE(write_file(path, text));
    EXPECT_FALSE(change_mcp_servers(path, add)) << text;
    EXPECT_EQ(read_file(path), text);
  }
}

TEST(McpEndpoint, TakesValuesFromTheEnvironment) {
  ::setenv("MCP_TEST_HOME", "/h", 1);
  ::unsetenv("MCP_TEST_NONE");
  // An unbraced name goes on as far as its characters do, so "$MCP_TEST_HOMEx|" asks for an unset
  // variable and leaves just "|".
  const std::pair<const char*, const char*> cases[] = {
      {"$MCP_TEST_HOME/x", "/h/x"},   {"${MCP_TEST_HOME}x", "/hx"}, {"a${MCP_TEST_HOME", "a/h"},
      {"$MCP_TEST_HOMEx|", "|"},      {"cost $", "cost $"},         {"$-a", "$-a"},
      {"${}$MCP_TEST_NONE", ""},      {"$$MCP_TEST_HOME", "$/h"},   {"pa$$w0rd", "pa$$w0rd"},
      {"a$b$MCP_TEST_HOME", "a$b/h"}, {"Bearer $NOPE", "Bearer "},  {"$MCP_TEST_HOME$NOPE", "/h"},
  };
  for (const auto& [text, expanded] : cases) EXPECT_EQ(expand_env_references(text), expanded) << text;

  // The address keeps its "$", while the header's value is expanded. A name with a space and a
  // value with a line break cost only their own headers.
  const McpEndpoint server =
      mcp_endpoint({}, "s",
                   parse_mcp_server_entry(
                       {{"url", "http://h/$MCP_TEST_HOME"},
                        {"headers", {{"X-Key", "$MCP_TEST_HOME"}, {"bad name", "x"}, {"X-Bad", "a\nb"}}}}),
                   "");
  EXPECT_EQ(server.url, "http://h/$MCP_TEST_HOME");
  EXPECT_THAT(server.headers, ElementsAre(http::Headers::Item("X-Key", "/h")));
}

TEST_F(McpConfigTest, AProgramStartsOutsideUntilTheProjectIsTrusted) {
  const std::string others = paths.agent_dir + "/python";
  // Makes "repo" the project's root, so "repo/lib" counts as inside although it isn't below the
  // project's folder itself.
  write("repo/.git/HEAD", "");
  ::setenv("PYTHONPATH", (folder / "repo/lib:lib::" + others).c_str(), 1);
  ::setenv("INIT_CWD", project.c_str(), 1);
  const auto start = [&](const std::string& folder) {
    return mcp_endpoint(paths, "s", {.command = "x", .env = {{"OWN", project}}}, folder);
  };
  const McpEndpoint outside = start(project);
  EXPECT_EQ(outside.shelters.front(), paths.agent_dir);
  const Environment& variables = *outside.command->environment;
  EXPECT_EQ(variables.at("PYTHONPATH"), others);
  EXPECT_FALSE(variables.contains("INIT_CWD"));
  EXPECT_EQ(variables.at("OWN"), project);  // as the person has it

  // When the folder in question holds the agent directory, that is no longer outside and moves to
  // the end of the shelters.
  EXPECT_NE(start(folder.path()).shelters.front(), paths.agent_dir) << "which lies in it";

  // Trust given to the parent folder holds for the project in it as well.
  ASSERT_TRUE(set_trust(paths, parent_path(project), true));
  const McpEndpoint inside = start(project);
  EXPECT_THAT(inside.shelters, IsEmpty());
  EXPECT_EQ(inside.command->directory, project);
  EXPECT_EQ(inside.command->environment->at("PWD"), project);
  ::unsetenv("PYTHONPATH");
  ::unsetenv("INIT_CWD");
}

TEST(McpExposure, IsThatOfTheFirstRuleThatFits) {
  // "read_file" has a rule of its own, but with an unknown value, so "read_*" decides. "a_x" lacks
  // the second "_" of "*_x_*", and "w" has no "*" and fits only itself, so "a_x" and "wx" fall
  // back to the entry's "deferred".
  const Json entry{{"exposure", "deferred"},
                   {"toolExposure",
                    {{"read_*", "hidden"}, {"*_x_*", "codemode"}, {"read_file", "bogus"}, {"w", "direct"}}}};
  const std::pair<const char*, const char*> cases[] = {{"read_file", "hidden"},
                                                       {"w", "direct"},
                                                       {"a_x_b", "codemode"},
                                                       {"a_x", "deferred"},
                                                       {"wx", "deferred"}};
  for (const auto& [tool, exposure] : cases) EXPECT_EQ(resolve_tool_exposure(entry, tool), exposure) << tool;
  EXPECT_EQ(resolve_tool_exposure({{"exposure", "Direct"}}, "x"), "codemode");
}

}  // namespace
}  // namespace corvid
