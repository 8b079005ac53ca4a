#include "core/settings/paths.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "os/temporary_folder.h"

namespace corvid {
namespace {

TEST(AgentPaths, FollowTheEnvironmentUnlessGiven) {
  const std::string home = std::getenv("HOME") ? std::getenv("HOME") : "";
  ::setenv("HOME", "/home/dev", 1);
  ::unsetenv("NIMBO_CODING_AGENT_DIR");
  EXPECT_EQ(default_agent_dir(), "/home/dev/.nimbo/agent");
  ::setenv("NIMBO_CODING_AGENT_DIR", "~/x", 1);
  EXPECT_EQ(default_agent_dir(), "/home/dev/x");
  const auto paths = resolve_agent_paths("~/given", std::nullopt).value();
  EXPECT_EQ(paths.sessions_dir, absolute_path("~/given/sessions"));
  EXPECT_THAT(settings_json_path(paths), testing::MatchesRegex("/.*/~/given/settings.json"));
  ::setenv("NIMBO_CODING_AGENT_DIR", "", 1);
  ::setenv("HOME", "", 1);
  EXPECT_EQ(resolve_agent_paths({}, {}).error().message, "cannot determine the home directory");
  ::unsetenv("NIMBO_CODING_AGENT_DIR");
  ::setenv("HOME", home.c_str(), 1);
}

TEST(EnginePackageDir, IsFoundFromTheProgramThatLinksLeadTo) {
  const TemporaryFolder folder;
  ASSERT_TRUE(write_file(folder / "lib/engine/package.json", "{}"));
  ASSERT_TRUE(write_file(folder / "lib/engine/dist/cli.js", "", 0755));
  ASSERT_TRUE(create_folders(folder / "bin"));
  folder.link("../lib/engine/dist/cli.js", "bin/nimbo");
  ::setenv("CORVID_NIMBO_CLI", (folder / "bin/nimbo").c_str(), 1);
  // In a process of its own: the answer is kept, and other tests ask for it too.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto look = [&] {
    const bool found = engine_package_dir() == folder / "lib/engine";
    (void)remove_tree(folder.path());
    std::_Exit(found ? 0 : 1);
  };
  EXPECT_EXIT(look(), testing::ExitedWithCode(0), "");
  ::unsetenv("CORVID_NIMBO_CLI");
}

}  // namespace
}  // namespace corvid
