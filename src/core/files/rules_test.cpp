#include "core/files/rules.h"

#include <gtest/gtest.h>

#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

TEST(FileRules, JudgeNames) {
  EXPECT_EQ(validate_file_name("  a b "), "a b");
  EXPECT_EQ(validate_file_name("..."), "...");
  for (const std::string_view name :
       std::initializer_list<std::string_view>{"", "  ", ".", "..", "a/b", "a\\b", {"a\0b", 3}})
    EXPECT_FALSE(validate_file_name(name)) << name;
  for (const std::string_view name : {".git", ".GIT.", ".Git . "}) EXPECT_TRUE(is_git_name(name)) << name;
  for (const std::string_view name : {"..git", ".gitignore", ".git2", "...", "a.git"})
    EXPECT_FALSE(is_git_name(name)) << name;
  EXPECT_TRUE(refuse_git_entry("/a/.git/config"));
  EXPECT_FALSE(refuse_git_in_path("/a/.git/config"));
}

TEST(FileRules, KeepRepositoriesWhereTheirWorktreesLookForThem) {
  const TemporaryFolder folder;
  const std::string repository = folder / "r";
  create_folders(repository + "/.git/worktrees/w").value();
  create_folders(repository + "/inside").value();
  EXPECT_TRUE(refuse_worktree_source(repository));
  write_file(repository + "/.git/worktrees/w/gitdir", folder / "r2/.git\n").value();
  EXPECT_TRUE(refuse_worktree_source(repository));
  write_file(repository + "/.git/worktrees/w/gitdir", repository + "/inside/.git\n").value();
  EXPECT_FALSE(refuse_worktree_source(repository));
}

}  // namespace
}  // namespace corvid
