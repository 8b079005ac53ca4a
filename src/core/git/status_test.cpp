#include "core/git/status.h"

#include "core/git/git_fixture.h"

namespace corvid {
namespace {

using testing::ElementsAre;

struct GitStatusTest : GitTest {
  GitStatus status(const std::string& place, LineTotals totals = LineTotals::left_out) const {
    return git_status(place, totals, CancelToken::none());
  }
  /// "modified .M file"
  std::vector<std::string> rows(const std::vector<GitFileStatus>& files) const {
    std::vector<std::string> rows;
    for (const GitFileStatus& file : files) {
      rows.push_back(fmt::format("{} {}{} {}", file.status, file.index_status, file.worktree_status,
                                 file.file_path.substr(root.size() + 1)));
      if (file.original_path) rows.back() += " < " + *file.original_path;
      if (file.kind == "directory") rows.back() += '/';
    }
    return rows;
  }
};

TEST_F(GitStatusTest, TellsEveryKindOfChange) {
  for (const char* name : {"a b", "both", "gone", "line\nbreak", "same", "[x]"})
    write(name, "one\ntwo\nthree\n");
  write("gone", "1\n2\n3\n");
  commit();
  git({"mv", "line\nbreak", "new \"name\""});
  git({"rm", "-q", "gone"});
  write("a b", "one\n");
  write("both", "1\n");
  git({"add", "both"});
  write("both", "2\n");
  write("[x]", "");
  write("-x", "new\n");
  write("inner/.git", "gitdir: nowhere");
  write("sub/new", "");
  const GitStatus all = status(root, LineTotals::counted);
  EXPECT_THAT(rows(all.files), ElementsAre("untracked ?? -x", "modified .M [x]", "modified .M a b",
                                           "modified MM both", "deleted D. gone",
                                           "renamed R. new \"name\" < line\nbreak", "untracked ?? sub/new"));
  EXPECT_EQ(all.branch, "main");
  EXPECT_EQ(all.staged_count, 3);
  EXPECT_EQ(all.unstaged_count, 3);
  EXPECT_EQ(all.untracked_count, 2);
  EXPECT_EQ(all.additions, 1);
  EXPECT_EQ(all.deletions, 11);
  EXPECT_FALSE(all.files_truncated);

  // Below a link, paths begin as the link does.
  const std::string link = folder / "link";
  ASSERT_EQ(::symlink((root + "/sub").c_str(), link.c_str()), 0);
  EXPECT_EQ(status(link).files.back().file_path, link + "/new");
  EXPECT_FALSE(status("/proc").is_git_repository);
}

TEST_F(GitStatusTest, FoldsManyNewFiles) {
  write("known", "");
  commit();
  write("known", "x");
  write("notes.txt", "");
  ASSERT_TRUE(create_folders(root + "/gen/empty"));
  ASSERT_TRUE(create_folders(root + "/nothing"));
  for (int i = 0; i < 2'100; i++) ASSERT_TRUE(write_new_file_synced(fmt::format("{}/gen/{}", root, i), ""));
  const GitStatus all = status(root);
  EXPECT_THAT(rows(all.files),
              ElementsAre("untracked ?? gen/", "modified .M known", "untracked ?? notes.txt"));
  EXPECT_EQ(all.untracked_count, 2'101);
  EXPECT_TRUE(all.untracked_truncated && all.files_truncated);

  const auto list = [&](uint64_t limit) {
    return list_untracked_files(root, root + "/gen", limit, CancelToken::none());
  };
  EXPECT_EQ(list(0).files.size(), 1);
  EXPECT_EQ(list(9'999).files.size(), 500);
  EXPECT_TRUE(list(9'999).truncated);
  EXPECT_EQ(list(1).files[0].file_path, root + "/gen/0");
}

TEST_F(GitStatusTest, SaysWhyGitRefuses) {
  EXPECT_EQ(status(folder.path()).refusal, std::nullopt) << "there is none";
  git({"config", "core.repositoryFormatVersion", "99"});
  EXPECT_THAT(status(root).refusal.value_or(""), testing::HasSubstr("99"));
  EXPECT_FALSE(status(root).is_git_repository);
}

TEST_F(GitStatusTest, SaysWhenItCouldNotLook) {
  write("a", "");
  commit();
  write(".git/index", "damaged");
  const GitStatus all = status(root);
  EXPECT_TRUE(all.is_git_repository);
  EXPECT_TRUE(all.files_truncated && all.untracked_truncated)
      << "An empty list alone would read as: nothing has changed";
}

}  // namespace
}  // namespace corvid
