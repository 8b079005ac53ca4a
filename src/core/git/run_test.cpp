#include "core/git/run.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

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
}

TEST(GitTest, WaitsForNoPipe) {
  const TemporaryFolder folder;
  ASSERT_TRUE(run_git(folder.path(), {"init", "-q"}, CancelToken::none()));
  create_folders(folder / "one/two").value();
  ASSERT_EQ(mkfifo((folder / "one/.gitignore").c_str(), 0600), 0);
  const auto start = std::chrono::steady_clock::now();
  const auto status = run_git(folder / "one/two", {"status"}, CancelToken::none());
  EXPECT_EQ(status.error().message, "one/.gitignore is a pipe, which git can't read");
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(8));
}

TEST(GitTest, GivesUpWhatHasNoEnd) {
  const TemporaryFolder folder;
  ASSERT_TRUE(run_git(folder.path(), {"init", "-q"}, CancelToken::none()));
  ASSERT_TRUE(write_file(folder / "file", "one"));
  ASSERT_TRUE(change_with_git(folder.path(), {"add", "file"}, CancelToken::none()));
  ASSERT_TRUE(write_file(folder / "file", "two"));
  folder.link("/dev/zero", ".git/info/attributes");
  const auto status = run_git(folder.path(), {"status"}, CancelToken::none());
  ASSERT_FALSE(status);
  // On a slow machine its time is over first.
  EXPECT_THAT(status.error().message,
              testing::AnyOf(testing::HasSubstr("Out of memory"), testing::HasSubstr("timed out")));
}

}  // namespace
}  // namespace corvid
