#include "os/allowed_roots.h"

#include <gmock/gmock.h>

#include "os/temporary_folder.h"

namespace corvid {
namespace {

TEST(AllowedRoots, NoLinkLeadsOut) {
  const TemporaryFolder folder;
  ASSERT_TRUE(create_folders(folder / "work/deep"));
  folder.link("work", "alias");
  folder.link("..", "work/up");
  folder.link("../new", "work/dangling");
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
