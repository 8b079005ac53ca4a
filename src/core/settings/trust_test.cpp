#include "core/settings/trust.h"

#include <gmock/gmock.h>

#include "os/temporary_folder.h"

namespace corvid {
namespace {

TEST(Trust, TheNearestFolderDecides) {
  const TemporaryFolder folder;
  const AgentPaths paths = resolve_agent_paths(folder / "agent", {}).value();
  const std::string project = folder / "work/app";
  ASSERT_TRUE(create_folders(project));
  EXPECT_TRUE(load_trust(paths, project).trusted);  // there is nothing to trust it with
  ASSERT_TRUE(create_folders(folder / "work/.agents/skills"));
  EXPECT_FALSE(load_trust(paths, project).trusted);

  EXPECT_TRUE(set_trust(paths, folder / "work/App", true)->trusted);
  EXPECT_FALSE(load_trust(paths, project).trusted);
  ASSERT_TRUE(set_trust(paths, folder / "work", true));
  const Trust inherited = load_trust(paths, project);
  EXPECT_TRUE(inherited.trusted && inherited.inherited);
  EXPECT_EQ(inherited.decided_for, folder / "work");

  folder.link("work/app", "link");
  const Trust own = set_trust(paths, folder / "link", false).value();
  EXPECT_FALSE(own.trusted || own.inherited);
  EXPECT_EQ(load_trust(paths, project).decided, false);
}

TEST(Trust, ADamagedFileTrustsNobodyAndStays) {
  const TemporaryFolder folder;
  const AgentPaths paths = resolve_agent_paths(folder / "agent", {}).value();
  ASSERT_TRUE(create_folders(folder / "app/.nimbo/skills"));
  ASSERT_TRUE(write_file(folder / "agent/trust.json", "[true]"));
  EXPECT_FALSE(load_trust(paths, folder / "app").trusted);
  EXPECT_EQ(set_trust(paths, folder / "app", true).error().message, "trust.json is not an object");
  EXPECT_EQ(read_file(folder / "agent/trust.json"), "[true]");
}

}  // namespace
}  // namespace corvid
