#include "os/allowed_roots.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "os/temporary_folder.h"

namespace corvid {
namespace {

TEST(AllowedRoots, NoLinkLeadsOut) {
  const TemporaryFolder folder;
  ASSERT_TRUE(create_folders(folder / "work/deep"));
  const auto link = [&](const char* target, const char* name) {
    ASSERT_EQ(::symlink(target, (folder / name).c_str()), 0);
  };
  link("work", "alias");
  link("..", "work/up");
  link("../new", "work/dangling");
  AllowedRoots roots;
  EXPECT_FALSE(path_within_allowed_roots(roots, folder / "work"));
  add_allowed_root(roots, folder / "alias");
  add_allowed_root(roots, folder / "work/deep/..");
  add_allowed_root(roots, "");
  EXPECT_THAT(allowed_roots_snapshot(roots), testing::ElementsAre(folder / "work"));

  for (const char* path : {"work", "alias/new/file", "work/up/work/x"})
    EXPECT_TRUE(path_within_allowed_roots(roots, folder / path)) << path;
  for (const char* path : {"", "workshop", "work/../x", "work/up/x", "work/dangling", "alias/../x"})
    EXPECT_FALSE(path_within_allowed_roots(roots, folder / path)) << path;
}

}  // namespace
}  // namespace corvid
