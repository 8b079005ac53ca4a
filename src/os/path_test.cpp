/*
 * Checks the path rules, first on text alone, then with real folders and links. The last test
 * changes PATH and HOME for the whole process and puts them back at its end.
 */
#include "os/path.h"

#include <gmock/gmock.h>

#include "os/temporary_folder.h"

namespace corvid {
namespace {

TEST(Path, NormalizesByTheTextAlone) {
  // Covers ".." at the root, where it vanishes, and at the start of a relative path, where it
  // stays. A backslash separates nothing, so "\\..\\" is part of a name.
  const std::pair<std::string, std::string> cases[] = {
      {"/a/../b", "/b"},  {"/a/./b//c/", "/a/b/c"},
      {"/..", "/"},       {"/a/../../b", "/b"},
      {"./a/", "a"},      {"a/..", "."},
      {"../..", "../.."}, {"a/../..", ".."},
      {"", "."},          {"/a\\..\\b", "/a\\..\\b"},
  };
  for (const auto& [path, expected] : cases) EXPECT_EQ(normalize_path_lexically(path), expected) << path;
}

TEST(Path, TakesParentAndNameApart) {
  // Path, parent and name. Slashes at the end or doubled don't count: "/a//b/" is taken apart like
  // "/a/b".
  const std::array<std::string, 3> cases[] = {
      {"/a/b", "/a", "b"}, {"/a//b/", "/a", "b"}, {"/a", "/", "a"},
      {"/", "/", ""},      {"a", ".", "a"},       {"", ".", ""},
  };
  for (const auto& [path, parent, name] : cases) {
    EXPECT_EQ(parent_path(path), parent) << path;
    EXPECT_EQ(file_name(path), name) << path;
  }
}

TEST(Path, ContainmentComparesWholeNames) {
  EXPECT_TRUE(path_is_within("/work", "/work"));
  EXPECT_TRUE(path_is_within("/work/a", "/work"));
  // A common beginning of the text isn't enough: a separator has to follow.
  EXPECT_FALSE(path_is_within("/workshop", "/work"));
  EXPECT_FALSE(path_is_within("/Work/a", "/work"));
  EXPECT_TRUE(path_is_within("/", "/"));
  EXPECT_TRUE(path_is_within("/a", "/"));
  EXPECT_EQ(path_below("/a/b", "/"), "a/b");
  EXPECT_EQ(path_below("/a/b", "/a"), "b");
  // A folder isn't below itself, although path_is_within accepts it.
  EXPECT_EQ(path_below("/a", "/a"), std::nullopt);
}

TEST(Path, ResolvesToThePlaceThatTheSystemWouldOpen) {
  const TemporaryFolder folder;
  ASSERT_TRUE(create_folders(folder / "real/deep"));
  folder.link("real/deep", "link");
  // Taken from "real", which holds the link, this leads to "new" beside it, where nothing exists.
  folder.link("../new", "real/dangling");
  // Leads to itself: the walk follows it 40 times, then keeps the name and goes on to "a".
  folder.link("loop", "loop");
  const std::pair<std::string, std::string> cases[] = {
      {"link", "real/deep"},
      {"link/../x", "real/x"},  // not "x": the parent of what the link leads to
      {"link/missing/./y", "real/deep/missing/y"},
      {"real/dangling", "new"},
      {"real/dangling/z", "new/z"},
      {"loop/a", "loop/a"},
  };
  for (const auto& [path, expected] : cases)
    EXPECT_EQ(absolute_normalized_path(folder / path), folder / expected) << path;
  EXPECT_EQ(absolute_normalized_path(""), absolute_normalized_path("."));
  EXPECT_TRUE(same_path(folder / "link", folder / "real/deep/"));
  // Neither exists, so the texts are compared, and upper case matters.
  EXPECT_FALSE(same_path(folder / "Missing", folder / "missing"));
}

TEST(Path, FindsProgramsAndHome) {
  const TemporaryFolder folder;
  // Each folder but the last has a "tool" that must be passed over: the first a folder, the second
  // a file without the right to execute it.
  ASSERT_TRUE(create_folders(folder / "first/tool"));
  ASSERT_TRUE(write_file(folder / "second/tool", "no program"));
  ASSERT_TRUE(write_file(folder / "third/tool", "", 0755));
  const std::string path = ::getenv("PATH"), home = ::getenv("HOME") ? ::getenv("HOME") : "";
  ::setenv("PATH", fmt::format("{0}/first:{0}/second:{0}/third", folder.path()).c_str(), 1);
  ::setenv("HOME", "/home/dev", 1);
  // Only EXPECT from here on: it continues after a failure, so the variables are restored in any
  // case.
  EXPECT_EQ(find_in_path("tool"), folder / "third/tool");
  EXPECT_EQ(find_in_path("other"), std::nullopt);
  EXPECT_EQ(expand_tilde("~"), "/home/dev");
  EXPECT_EQ(expand_tilde("~/x"), "/home/dev/x");
  EXPECT_EQ(expand_tilde("~name/x"), "~name/x");
  ::setenv("HOME", "", 1);
  // An empty HOME counts as none, so only the tilde and its slash are removed.
  EXPECT_EQ(expand_tilde("~"), "");
  EXPECT_EQ(expand_tilde("~/x"), "x");
  ::setenv("PATH", path.c_str(), 1);
  ::setenv("HOME", home.c_str(), 1);
}

}  // namespace
}  // namespace corvid
