#include "core/git/repository.h"

#include <gmock/gmock.h>

#include "core/git/repositories.h"
#include "core/git/run.h"
#include "core/git/worktrees.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

TEST(GitTest, SeesAWorktreeAsPartOfItsRepository) {
  const TemporaryFolder folder;
  const auto git = [&](std::vector<std::string> arguments) {
    return run_git(folder.path(), arguments, CancelToken::none());
  };
  ASSERT_TRUE(git({"init", "-q", "-b", "main", "repo"}));
  ASSERT_TRUE(git({"-C", "repo", "-c", "user.name=a", "-c", "user.email=a@b", "commit", "-q", "--allow-empty",
                   "-m", "first"}));
  ASSERT_TRUE(git({"-C", "repo", "worktree", "add", "-q", "-b", "side", "../side"}));
  ASSERT_TRUE(create_folders(folder / "repo/inner"));

  const auto at = [&](std::string_view name) {
    return locate_repository(folder / name, CancelToken::none());
  };
  EXPECT_EQ(at("side").root, folder / "repo");
  EXPECT_EQ(at("side").branch, "side");
  EXPECT_TRUE(at("side").linked_worktree);
  EXPECT_TRUE(at("repo").is_top_level);
  EXPECT_FALSE(at("repo").linked_worktree);
  EXPECT_EQ(at("repo/inner").root, folder / "repo/inner");
  EXPECT_EQ(at("repo/inner").branch, "main");
  EXPECT_EQ(at(".").root, folder.path());
  EXPECT_EQ(find_git_toplevel(folder / "repo/inner", CancelToken::none()), folder / "repo");
  EXPECT_EQ(find_git_toplevel("/proc", CancelToken::none()).error().kind, ErrorKind::not_found);

  ASSERT_TRUE(git({"clone", "-q", "--bare", "repo", "tree/.bare"}));
  ASSERT_TRUE(git({"-C", "tree/.bare", "worktree", "add", "-q", "../main"}));
  EXPECT_EQ(at("tree/main").root, folder / "tree/.bare");
  EXPECT_TRUE(at("tree/main").root_is_git_folder);
  EXPECT_FALSE(at("side").root_is_git_folder);

  // A folder from elsewhere may have a link to any repository in it, or to any worktree's file.
  ASSERT_TRUE(create_folders(folder / "forged"));
  EXPECT_TRUE(is_checkout_of(folder / "side", folder / "repo/.git", CancelToken::none()));
  for (const char* place : {"repo/.git", "side/.git"}) {
    const std::string link = folder / "forged/.git";
    ASSERT_EQ(::symlink((folder / place).c_str(), link.c_str()), 0);
    EXPECT_FALSE(is_checkout_of(folder / "forged", folder / "repo/.git", CancelToken::none())) << place;
    ASSERT_TRUE(remove_file(link));
  }
}

TEST(Repositories, AreFoundInAndBelowAFolder) {
  const TemporaryFolder folder;
  // Git refuses what is no repository to it, as it does with those of other users.
  for (const char* name : {".git", "zoo/.git", "libs/a/.git", "libs/a/inner/.git", "node_modules/b/.git"})
    ASSERT_TRUE(create_folders(folder / name));
  std::vector<std::string> found;
  for (const GitRepo& repository : list_git_repositories(folder.path(), 9, CancelToken::none()))
    found.push_back(repository.relative_path + (repository.is_current ? "*" : ""));
  EXPECT_THAT(found, testing::ElementsAre("*", "libs/a", "zoo"));
}

TEST(Worktrees, AreCalledAfterTheirBranch) {
  EXPECT_EQ(worktree_path("/a/b", "feat/ü x~.b_c-d"), "/a/b-worktrees/feat---x-.b_c-d");
}

}  // namespace
}  // namespace corvid
