#include "core/settings/tools.h"

#include <gmock/gmock.h>

#include "core/settings/trust.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

using testing::ElementsAre;
using Names = std::vector<std::string>;

TEST(ToolSettings, SayOnlyWhatDiffersFromTheUsual) {
  struct Case {
    std::optional<Names> current;
    Names requested;
    std::optional<Names> expected;
  };
  const Case cases[] = {
      {{}, {"read", "bash", "edit", "write"}, {}},
      {{}, {"read", "grep", "bash"}, Names{"-edit", "-write", "+grep"}},
      {Names{"+codemode"}, {"read", "bash", "edit", "write"}, Names{"+codemode"}},
      {Names{"mcp_search"}, {"read", "bash"}, Names{"read", "bash", "mcp_search"}},
      {Names{"powershell", "read"}, {"read", "bash"}, Names{"-bash", "-edit", "-write", "+powershell"}},
  };
  for (const auto& [current, requested, expected] : cases)
    EXPECT_EQ(default_tools_setting(current, requested), expected);
}

TEST(ToolSettings, ARequestChangesWhatItNames) {
  const TemporaryFolder folder;
  const AgentPaths paths = resolve_agent_paths(folder.path(), {}).value();
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"{}", R"({"codemode": "automatic"})", "{}"},
      {"{}", R"({"builtinTools": ["read", "bash", "edit", "write"], "codemode": "always"})",
       R"({"defaultTools":["+codemode"]})"},
      {R"({"defaultTools": ["+codemode"]})", R"({"codemode": "automatic"})", "{}"},
      {R"({"defaultTools": []})", R"({"codemode": "automatic"})", R"({"defaultTools":[]})"},
      {R"({"defaultTools": []})", R"({"codemode": "always"})",
       R"({"defaultTools":["-read","-bash","-edit","-write","+codemode"]})"},
      {"{}", R"({"enabled": "x", "powerShellEnabled": false})", "{}"},
      {R"({"codemode": 1})", R"({"codemodeMode": "only"})", R"({"codemode":1})"},
      {"{}", R"({"codemodeMode": "ONLY", "codemodeInlineBudget": -5})", R"({"codemode":{"mode":"on"}})"},
      {"{}", R"({"enabled": false, "codemodeInlineBudget": 5})",
       R"({"powershell":false,"codemode":{"inlineBudget":5}})"},
  };
  for (const auto& [stored, request, expected] : cases) {
    ASSERT_TRUE(write_file(settings_json_path(paths), stored));
    ASSERT_TRUE(set_tool_settings(paths, parse_json(request).value()));
    EXPECT_EQ(write_json(load_global_settings(paths)), expected) << request;
  }
}

TEST(DefaultTools, ATrustedProjectHasItsSay) {
  const TemporaryFolder folder;
  const AgentPaths paths = resolve_agent_paths(folder / "agent", {}).value();
  const std::string project = folder / "project";
  const auto tools_with = [&](std::string_view global, std::string_view own) {
    EXPECT_TRUE(write_file(settings_json_path(paths), global));
    EXPECT_TRUE(write_file(project + "/.nimbo/settings.json", own));
    return load_default_tools(paths, project);
  };
  const char* global = R"({"defaultTools": ["-bash", "+grep"]})";
  EXPECT_THAT(tools_with(global, R"({"defaultTools": ["ls"]})"),
              ElementsAre("read", "edit", "write", "grep"));
  ASSERT_TRUE(set_trust(paths, project, true));
  EXPECT_THAT(tools_with(global, R"({"defaultTools": ["ls", "ls"]})"), ElementsAre("ls"));
  EXPECT_THAT(tools_with(global, R"({"defaultTools": ["+ls"]})"),
              ElementsAre("read", "edit", "write", "grep", "ls"));
  EXPECT_THAT(tools_with("{}", R"({"defaultTools": ["read", "powershell"]})"), ElementsAre("read", "bash"));
  EXPECT_THAT(tools_with("{}", R"({"defaultTools": []})"), ElementsAre());
  EXPECT_THAT(tools_with(global, "damaged"), ElementsAre("read", "edit", "write", "grep"));
}

}  // namespace
}  // namespace corvid
