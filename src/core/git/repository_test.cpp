#include "core/git/repository.h"

#include <gtest/gtest.h>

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
}

TEST(GitTest, EndsWhatPrintsTooMuch) {
  const TemporaryFolder folder;
  ASSERT_TRUE(run_git(folder.path(), {"init", "-q"}, CancelToken::none()));
  for (const char* name : {"one", "two", "three words"}) ASSERT_TRUE(write_file(folder / name, ""));
  const auto untracked = [&](size_t limit) {
    const auto output =
        run_git_capped(folder.path(), {"ls-files", "--others", "-z"}, limit, CancelToken::none());
    return split_nul_records(output.value());
  };
  EXPECT_EQ(untracked(100), (std::vector<std::string>{"one", "three words", "two"}));
  EXPECT_EQ(untracked(15), std::vector<std::string>{"one"});
  EXPECT_EQ(untracked(2), std::vector<std::string>{});
  EXPECT_EQ(find_git_toplevel(folder.path(), CancelToken::none()), folder.path());
  EXPECT_EQ(find_git_toplevel("/proc", CancelToken::none()), std::nullopt);
}

}  // namespace
}  // namespace corvid
