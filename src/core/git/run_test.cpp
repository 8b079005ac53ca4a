#include "core/git/run.h"

#include <gtest/gtest.h>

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

}  // namespace
}  // namespace corvid
