#include "server/engine/runtime.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "os/environment.h"
#include "os/temporary_folder.h"

namespace corvid::server {
namespace {

// Has nothing but an engine on PATH to begin with.
class Runtime : public testing::Test {
 protected:
  Runtime() {
    clear();
    for (const char* file : {"runtime/node", "runtime/nimbo/package.json", "runtime/nimbo/dist/cli.js",
                             "runtime/bin/tool", "runtime/agent-extension/index.ts", "system/nimbo"})
      write_file(folder_ / file, "", 0755).value();
    setenv("PATH", (folder_ / "system").c_str(), 1);
  }
  ~Runtime() override {
    clear();
    for (const auto& [name, value] : before_) setenv(name.c_str(), value.c_str(), 1);
  }

  static std::string command() {
    const NimboCommand command = resolve_nimbo_command();
    std::string text = command.program;
    for (const std::string& argument : command.arguments) text += " " + argument;
    return text;
  }
  static std::string variable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "unset";
  }

  const TemporaryFolder folder_;

 private:
  static void clear() {
    for (const auto& [name, value] : current_environment())
      if (name.contains("NIMBO") || name == "CORVID_AGENT_EXTENSION") unsetenv(name.c_str());
  }
  const Environment before_ = current_environment();
};

TEST_F(Runtime, IsTakenFromWhatTheUserNamedFirst) {
  const std::string bundled = folder_ / "runtime/node" + " " + (folder_ / "runtime/nimbo/dist/cli.js");
  EXPECT_EQ(command(), "nimbo");
  setenv("CORVID_NIMBO_JS", "/own/cli.js", 1);  // counts only together with a node
  EXPECT_EQ(command(), "nimbo");
  setenv("CORVID_NIMBO_RUNTIME", (folder_ / "runtime").c_str(), 1);
  EXPECT_EQ(command(), bundled);
  setenv("CORVID_NIMBO_NODE", "node", 1);
  EXPECT_EQ(command(), "node /own/cli.js");
  // The engine starts in another folder than this program.
  setenv("CORVID_NIMBO_CLI", "./nimbo", 1);
  EXPECT_EQ(command(), absolute_normalized_path("nimbo"));

  for (const char* name : {"CORVID_NIMBO_CLI", "CORVID_NIMBO_NODE"}) unsetenv(name);
  remove_file(folder_ / "runtime/nimbo/package.json").value();
  EXPECT_EQ(command(), "nimbo");
}

TEST_F(Runtime, IsThatOfTheHomeFolderWhereVersionManagersAskProjects) {
  for (const std::string name : {"node", "nimbo"}) {
    const std::string real = folder_ / "tools" + "/" + name + "/" + name;
    ASSERT_TRUE(write_file(real, "", 0755));
    const std::string asks = fmt::format("#!/bin/sh\n[ \"$PWD\" = \"$HOME\" ] && echo '{}'\n", real);
    ASSERT_TRUE(write_file(folder_ / "asks" + "/" + name, asks, 0755));
  }
  setenv("PATH", (folder_ / "asks").c_str(), 1);
  EXPECT_EQ(engine_search_path(), fmt::format("{0}/tools/node:{0}/tools/nimbo:{0}/asks", folder_.path()));
}

TEST_F(Runtime, IsToldToChildrenUnlessTheUserSaysOtherwise) {
  setenv("CORVID_NIMBO_RUNTIME", (folder_ / "runtime").c_str(), 1);
  setenv("CORVID_NIMBO_CLI", "nimbo", 1);
  discover_nimbo_runtime();
  EXPECT_EQ(variable("CORVID_NIMBO_JS"), "unset");

  unsetenv("CORVID_NIMBO_CLI");
  setenv("CORVID_NIMBO_NODE", "/own/node", 1);
  discover_nimbo_runtime();
  discover_nimbo_runtime();  // as in a terminal of ours
  EXPECT_EQ(variable("CORVID_NIMBO_NODE"), "/own/node");
  EXPECT_EQ(variable("CORVID_NIMBO_JS"), folder_ / "runtime/nimbo/dist/cli.js");
  EXPECT_EQ(variable("NIMBO_PACKAGE_DIR"), folder_ / "runtime/nimbo");
  EXPECT_EQ(variable("PATH"), folder_ / "runtime/bin" + ":" + (folder_ / "system"));
  EXPECT_EQ(resolve_agent_extension(), folder_ / "runtime/agent-extension/index.ts");
}

}  // namespace
}  // namespace corvid::server
