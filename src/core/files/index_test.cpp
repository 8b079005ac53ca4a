/*
 * Builds small projects in a temporary folder and asks the index for their files: without git,
 * with repositories inside each other, and with settings that would lead git astray. Where the
 * ranking is tested the answers are compared in order, listings as sets.
 */
#include "core/files/index.h"

#include <gmock/gmock.h>

#include "core/git/run.h"
#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

struct Index : testing::Test {
  void write(const std::vector<std::string>& files) const {
    for (const std::string& file : files) write_file(folder / file, "").value();
  }
  std::vector<std::string> find(std::string_view query) const {
    return build_file_index(folder.path(), query, CancelToken::none()).files;
  }
  const TemporaryFolder folder;
};

TEST_F(Index, RanksByTheLastPlaceAndByLettersApart) {
  write({"src/app/app.ts", "apps/main.ts", "src/main.ts", "x/a-p-p.md"});
  // The scores are 1000, 992 and 496: the first two have the word whole, at 0 and at 8, and the
  // last has its letters spread over 4.
  EXPECT_THAT(find("APP"), ElementsAre("apps/main.ts", "src/app/app.ts", "x/a-p-p.md"));
  // The letters spread over 6 in both, which makes 494 each, so the path decides.
  EXPECT_THAT(find(" mts "), ElementsAre("apps/main.ts", "src/main.ts"));
  EXPECT_THAT(find("q"), ElementsAre());
  // Only where nothing fits as a whole.
  EXPECT_THAT(find("main src"), ElementsAre("src/main.ts"));
  // Now the whole query fits a name and its words aren't tried one by one, so src/main.ts drops
  // out.
  write({"main src"});
  EXPECT_THAT(find("main src"), ElementsAre("main src"));
}

TEST_F(Index, LeavesOutWhatNobodyLooksFor) {
  write({"a", ".env", ".github/b", "node_modules/c", "1/2/3/4/5/6/7/8/deep", "1/2/3/4/5/6/7/8/9/too_deep"});
  EXPECT_THAT(find(""), UnorderedElementsAre("a", "1/2/3/4/5/6/7/8/deep"));
}

TEST_F(Index, FindsWhatIsThereInAllRepositories) {
  write({"a", "gone", "known/b", "known/inner/c", "new/d", "Ä\nö"});
  const auto git = [&](const std::string& place, std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), {"-c", "user.name=a", "-c", "user.email=a@b"});
    EXPECT_TRUE(run_git(folder / place, arguments, CancelToken::none())) << place;
  };
  for (const char* place : {"known/inner", "known", "new", "."}) git(place, {"init", "-q"});
  // The inner repositories get their commits first, as git adds a repository to an outer one only
  // when it has a commit.
  for (const char* place : {"known/inner", "known"}) {
    git(place, {"add", "."});
    git(place, {"commit", "-q", "-m", "first"});
  }
  // "new" isn't added, so git lists it as a folder, while "gone" stays in git's list even after it
  // is deleted below.
  git(".", {"add", "a", "gone", "known"});
  remove_file(folder / "gone").value();
  EXPECT_THAT(find(""), UnorderedElementsAre("a", "known/b", "known/inner/c", "new/d", "Ä\nö"));
  EXPECT_THAT(find("known"), UnorderedElementsAre("known/b", "known/inner/c"));
  EXPECT_THAT(find("ÄÖ"), ElementsAre("Ä\nö"));
  EXPECT_THAT(find("gone"), ElementsAre());
}

TEST_F(Index, AsksGitAndRunsNoProgramOfTheRepository) {
  ASSERT_TRUE(run_git(folder.path(), {"init", "-q"}, CancelToken::none()));
  write({"a", "ignored", ".env"});
  write_file(folder / ".gitignore", "ignored\n").value();
  write_file(folder / "trap", "#!/bin/sh\ntouch '" + (folder / "sprung") + "'\n", 0755).value();
  // Git can start the program named here to ask what has changed, and that would leave "sprung"
  // behind.
  ASSERT_TRUE(run_git(folder.path(), {"config", "core.fsmonitor", folder / "trap"}, CancelToken::none()));
  EXPECT_THAT(find(""), UnorderedElementsAre(".env", ".gitignore", "a", "trap"));
  EXPECT_FALSE(exists(folder / "sprung"));

  const TemporaryFolder other;
  write_file(other / "secret", "").value();
  ASSERT_TRUE(run_git(folder.path(), {"config", "core.worktree", other.path()}, CancelToken::none()));
  // The folder is walked now: the ignored file appears, the hidden ones don't, and nothing of the
  // other folder does.
  EXPECT_THAT(find(""), UnorderedElementsAre("a", "ignored", "trap"));
}

}  // namespace
}  // namespace corvid
