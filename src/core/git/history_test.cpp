#include "core/git/history.h"

#include "base/text.h"
#include "core/git/blob.h"
#include "core/git/git_fixture.h"
#include "core/git/status.h"

namespace corvid {
namespace {

using testing::ElementsAre;

struct GitHistoryTest : GitTest {
  std::string id(const std::string& name) const { return std::string(trim(git({"rev-parse", name}))); }
  /// "renamed new < old +1 -0"
  std::vector<std::string> files_of(const std::string& name) const {
    std::vector<std::string> rows;
    const auto details = git_commit_details(root, id(name), CancelToken::none());
    if (!details) return {"(none)"};
    for (const GitCommitFile& file : details->files) {
      rows.push_back(file.status + ' ' + file.path);
      if (file.old_path) rows.back() += " < " + *file.old_path;
      rows.back() += file.binary ? " binary" : fmt::format(" +{} -{}", file.additions, file.deletions);
    }
    return rows;
  }
};

TEST_F(GitHistoryTest, TellsWhatCommitsHaveChanged) {
  EXPECT_TRUE(git_commit_history(root, 50, 0, CancelToken::none()).empty());
  // Settings of a person's own, which change what git prints.
  for (const char* setting :
       {"log.showSignature=true", "diff.noprefix=true", "log.showRoot=false", "diff.renames=false",
        "diff.orderFile=missing", "i18n.logOutputEncoding=latin1"})
    git({"config", std::string(split(setting, '=')[0]), std::string(split(setting, '=')[1])});
  write("old\nname", "one\ntwo\nthree\n");
  write("picture", std::string("\0\1", 2));
  commit("\x1e first\n\nwith more, \x1f and an end \n\n");
  git({"checkout", "-q", "-b", "side"});
  git({"mv", "old\nname", "new"});
  write("new", "one\ntwo\nthree\nfour\n");
  commit("second");
  git({"checkout", "-q", "main"});
  write("other", "x\n");
  commit("third");
  git({"merge", "-q", "-m", "joinéd", "side"});
  git({"tag", "v1"});

  EXPECT_THAT(files_of("side~1"), ElementsAre("added old\nname +3 -0", "added picture binary"));
  EXPECT_THAT(files_of("side"), ElementsAre("renamed new < old\nname +1 -0"));
  EXPECT_THAT(files_of("main"), ElementsAre("renamed new < old\nname +1 -0")) << "against the first parent";
  const auto first = git_commit_details(root, id("side~1").substr(0, 7), CancelToken::none());
  EXPECT_EQ(first->body, "\x1e first\n\nwith more, \x1f and an end");
  EXPECT_EQ(first->additions, 3);

  const auto commits = git_commit_history(root, 2, 0, CancelToken::none());
  ASSERT_EQ(commits.size(), 2);
  EXPECT_EQ(commits[0].subject, "joinéd");
  EXPECT_EQ(commits[0].parents.size(), 2);
  EXPECT_THAT(commits[0].refs, ElementsAre("HEAD -> main", "tag: v1"));
  EXPECT_EQ(commits[0].author_email, "ann@example.com");
  EXPECT_EQ(git_commit_history(root, 0, 3, CancelToken::none())[0].subject, "\x1e first");
  EXPECT_TRUE(git_commit_history(root, 9, uint64_t{1} << 32, CancelToken::none()).empty());
}

TEST_F(GitHistoryTest, ShowsThePatchOfOneFile) {
  write("a b", "one\ntwo\n");
  write("b", "");
  commit();
  write("a b", "one\n two\n");
  commit();
  GitCommitDiffOptions options{.folder = root, .id = id("HEAD"), .path = "a b", .original_path = "../x"};
  const auto patch = [&] {
    return git_commit_diff(options, CancelToken::none()).value_or(CappedGitOutput{"(none)"}).text;
  };
  EXPECT_TRUE(patch().ends_with("\n--- a/a b\t\n+++ b/a b\t\n@@ -1,2 +1,2 @@\n one\n-two\n+ two\n"))
      << patch();
  options.whitespace = Whitespace::ignored;
  EXPECT_EQ(patch(), "(none)");
  options.whitespace = Whitespace::counts;
  for (const char* path : {"b", "../a b", "/a b", ""}) {
    options.path = path;
    EXPECT_EQ(patch(), "(none)") << path;
  }
  options.path = "a b";
  const std::string blob = id("HEAD:b");
  for (const std::string& other : {std::string("HEAD"), std::string("abc"), blob, std::string("--help")}) {
    options.id = other;
    EXPECT_EQ(patch(), "(none)") << other;
  }
}

TEST_F(GitHistoryTest, ShortensEndlessMessages) {
  commit("first");
  write("message", std::string(10 << 20, 'x'));
  git({"commit", "-q", "--allow-empty", "-F", "message"});
  const auto commits = git_commit_history(root, 9, 0, CancelToken::none());
  ASSERT_FALSE(commits.empty());
  EXPECT_EQ(commits[0].subject, std::string(1000, 'x'));
  EXPECT_THAT(commits[0].refs, ElementsAre("HEAD -> main"));
  const auto details = git_commit_details(root, id("HEAD"), CancelToken::none());
  ASSERT_TRUE(details);
  EXPECT_GT(details->body.size(), 1'000'000);
  EXPECT_LT(details->body.size(), 2'000'000);
}

TEST_F(GitHistoryTest, RunsNoProgramThatARepositoryNames) {
  const std::string program = folder / "program", ran = folder / "ran";
  const std::string script = "#!/bin/sh\necho \"$0 $*\" >> '" + ran + "'\nexit 1\n";
  write(".gitattributes", "* diff=mine\n");
  write("file", "one\n");
  commit();
  const std::string old = id("HEAD:file");
  write("file", "two\n");
  commit();
  write("file", "three\n");
  for (const std::string& place : {program, root + "/.git/hooks/post-index-change"})
    ASSERT_TRUE(write_file(place, script, 0755));
  // The old text is missing, and a remote place is said to have it.
  ASSERT_TRUE(remove_file(fmt::format("{}/.git/objects/{}/{}", root, old.substr(0, 2), old.substr(2))));
  for (const char* key : {"core.fsmonitor", "core.sshCommand", "diff.external", "diff.mine.command",
                          "diff.mine.textconv", "core.pager", "gpg.program"})
    git({"config", key, program});
  git({"config", "remote.origin.url", "ssh://host/place"});
  git({"config", "remote.origin.promisor", "true"});
  git({"config", "extensions.partialClone", "origin"});
  git({"config", "core.repositoryFormatVersion", "1"});
  ASSERT_FALSE(exists(ran));

  const CancelToken& none = CancelToken::none();
  EXPECT_EQ(git_status(root, LineTotals::counted, none).files.size(), 1);
  EXPECT_EQ(git_file_diff({.folder = root, .file = root + "/file"}, none).kind, "text");
  EXPECT_EQ(git_commit_history(root, 9, 0, none).size(), 2);
  git_commit_details(root, id("HEAD"), none);
  git_commit_diff({.folder = root, .id = id("HEAD"), .path = "file"}, none);
  EXPECT_FALSE(read_git_blob(root, "file", "HEAD~1", none));
  EXPECT_EQ(read_file(ran).value_or("nothing"), "nothing");
}

}  // namespace
}  // namespace corvid
