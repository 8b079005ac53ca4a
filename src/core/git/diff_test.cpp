/*
 * Runs the file diff, the commit diff and the blob reader against real repositories that each test
 * builds with git commands. The fixture turns an answer into a short text: the status, the kind
 * and the line counts, with "?" where there is no status. The order of commits, index changes and
 * edits on the disk matters, since the scopes compare these three states with each other.
 */
#include "core/git/diff.h"

#include "base/text.h"
#include "core/git/blob.h"
#include "core/git/git_fixture.h"
#include "core/git/history.h"
#include "core/git/repository.h"
#include "core/git/status.h"

namespace corvid {
namespace {

struct GitDiffTest : GitTest {
  GitFileDiff diff(const std::string& name, GitDiffOptions options = {}) const {
    options.folder = root;
    options.file = place_for_git(root, root + '/' + name, CancelToken::none());
    return git_file_diff(options, CancelToken::none());
  }
  /// "deleted: text +0 -1"
  std::string show(const std::string& name, const GitDiffOptions& options = {}) const {
    const GitFileDiff found = diff(name, options);
    std::string text = found.status.value_or("?") + ": " + found.kind;
    if (found.supported) text += fmt::format(" +{} -{}", found.additions, found.deletions);
    return text;
  }
  std::string blob(const std::string& path, std::string_view revision) const {
    return read_git_blob(root, path, revision, CancelToken::none()).value_or("(none)");
  }
};

TEST_F(GitDiffTest, ShowsChangesOrSaysWhyNot) {
  for (const char* name : {"changed", "forgotten", "gone/file", "old", "same", "staged"})
    write(name, "one\ntwo\nthree\n");
  write("picture", std::string("\0\1", 2));
  ASSERT_EQ(::symlink("one", (root + "/link").c_str()), 0);
  commit();
  write("changed", "one\n  two\n");
  write("picture", std::string("\0\2", 2));
  write("staged", "");
  git({"add", "staged"});
  git({"mv", "old", "renamed"});
  // Leaves the file on the disk, so git lists it twice: deleted in the index and untracked.
  git({"rm", "-q", "--cached", "forgotten"});
  write("renamed", "one\ntwo\nthree\nfour\n");
  ASSERT_TRUE(remove_tree(root + "/gone"));
  ASSERT_TRUE(remove_file(root + "/link"));
  ASSERT_EQ(::symlink("changed", (root + "/link").c_str()), 0);
  // Above the 256 KiB (262,144 bytes) that a new file may have.
  write("large", std::string(300'000, 'x'));
  // Brackets are a pattern to git, yet the name has to find its own file; the missing last newline
  // has to show in the patch.
  write("[new]", "one\ntwo");
  write("empty", "");
  ASSERT_EQ(::symlink("/etc/passwd", (root + "/new link").c_str()), 0);

  // Two lines go and the indented one comes. With whitespace ignored "  two" equals "two", so only
  // the loss of "three" is left.
  EXPECT_EQ(show("changed"), "modified: text +1 -2");
  EXPECT_EQ(show("changed", {.whitespace = Whitespace::ignored}), "modified: text +0 -1");
  // The status covers index and disk together, while the patch compares only the index with the
  // commit: the edit isn't staged, so there is no hunk.
  EXPECT_EQ(show("changed", {.scope = "staged"}), "modified: no_changes");
  EXPECT_EQ(show("staged", {.scope = "staged"}), "modified: text +0 -3");
  EXPECT_EQ(show("staged", {.scope = "unstaged"}), "modified: no_changes");
  EXPECT_EQ(show("renamed", {.original_path = "old"}), "renamed: text +1 -0");
  EXPECT_EQ(show("forgotten"), "deleted: text +0 -3");
  EXPECT_EQ(show("forgotten", {.scope = "unstaged"}), "untracked: text +3 -0");
  EXPECT_EQ(show("gone/file"), "deleted: text +0 -3");
  EXPECT_EQ(show("link"), "modified: text +1 -1") << "not what it leads to";
  EXPECT_EQ(show("picture"), "modified: binary");
  EXPECT_EQ(show("large"), "untracked: too_large");
  EXPECT_EQ(show("empty"), "untracked: no_changes");
  EXPECT_EQ(show("same"), "?: no_changes");
  EXPECT_EQ(show(""), "?: directory");
  EXPECT_EQ(show("nowhere"), "?: unsupported");
  EXPECT_EQ(show("../other"), "?: unsupported");
  EXPECT_EQ(diff("[new]").patch,
            "diff --git a/[new] b/[new]\nnew file mode 100644\n--- /dev/null\n+++ b/[new]\n@@ -0,0 +1,2 @@\n"
            "+one\n+two\n\\ No newline at end of file");
  EXPECT_TRUE(diff("new link").patch.value_or("").contains("mode 120000")) << "its target is outside";
  EXPECT_TRUE(diff("new link").patch.value_or("").contains("\n+/etc/passwd\n"));
}

TEST_F(GitDiffTest, ShowsWhatGitKnowsWhereAFolderIs) {
  write("file", "one\n");
  ASSERT_TRUE(run_git(root, {"init", "-q", "-b", "main", "library"}, CancelToken::none()));
  git({"-C", "library", "commit", "-q", "--allow-empty", "-m", "first"});
  write(".gitmodules", "");
  commit();
  git({"-C", "library", "commit", "-q", "--allow-empty", "-m", "second"});
  ASSERT_TRUE(remove_file(root + "/file"));
  write("file/inner", "");
  EXPECT_EQ(show("file"), "deleted: text +0 -1");
  // Git records the inner repository as the id of its commit, so the patch swaps one line.
  EXPECT_EQ(show("library"), "modified: text +1 -1");
  // Back at the recorded commit, the library differs only by a new file inside it: git reports a
  // change, but the patch has no hunk.
  git({"-C", "library", "reset", "-q", "--hard", "HEAD~1"});
  write("library/new", "");
  EXPECT_EQ(show("library"), "modified: directory");
  const GitStatus status = git_status(root, LineTotals::left_out, CancelToken::none());
  EXPECT_EQ(status.files.size(), 3) << "what is new in the library, too";
}

TEST_F(GitDiffTest, ShowsOneFileWhereAFolderTakesItsPlace) {
  write("a", "one\ntwo\nthree\n");
  write("\"ü\t", "one\n");
  write("folder/inner", "one\n");
  for (const char* name : {"twin", "inner"}) write(name, "the same\n");
  commit();
  git({"mv", "a", "renamed"});
  for (const char* name : {"twin", "inner", "\"ü\t"}) ASSERT_TRUE(remove_file(root + '/' + name));
  write("twin/inner", "the same\n");  // which git takes for the other file
  ASSERT_TRUE(remove_tree(root + "/folder"));
  for (const char* name : {"a/new", "\"ü\t/new", "folder"}) write(name, "new\n");
  write("renamed", "one\ntwo\nthree\nfour\n");
  EXPECT_EQ(show("folder"), "untracked: text +1 -0");
  git({"add", "-A"});
  // The paths given to git also cover a/new and twin/inner, whose parts have to be left out. An
  // empty original path counts as none.
  const std::tuple<std::string, std::string, std::string> files[] = {
      {"renamed", "a", "renamed: text +1 -0"}, {"\"ü\t", "", "deleted: text +0 -1"},
      {"folder", "", "added: text +1 -0"},     {"folder/inner", "", "deleted: text +0 -1"},
      {"twin", "", "deleted: text +0 -1"},  // its twin has gone into a folder of its name
  };
  std::vector<std::string> patches;
  for (const auto& [name, original, shown] : files) {
    EXPECT_EQ(show(name, {.original_path = original}), shown) << name;
    patches.push_back(diff(name, {.original_path = original}).patch.value_or("none"));
  }
  // Once all is committed, the commit's diff has to give the same patches as the comparison with
  // the last commit gave before.
  commit();
  const std::string id(trim(git({"rev-parse", "HEAD"})));
  for (size_t i = 0; i < patches.size(); ++i) {
    const auto& [name, original, shown] = files[i];
    const auto patch = git_commit_diff({.folder = root, .id = id, .path = name, .original_path = original},
                                       CancelToken::none());
    EXPECT_EQ(patch.value_or(CappedGitOutput()).text, patches[i]);
  }
}

TEST_F(GitDiffTest, ShowsWhatIsGone) {
  for (const char* name : {"old", "docs/file", "moved/file"}) write(name, std::string(name) + "\n");
  commit();
  git({"mv", "old", "new"});
  ASSERT_TRUE(remove_file(root + "/new"));
  // The commit has only "old" and the disk neither, so the patch is found under the old name.
  EXPECT_EQ(show("new", {.original_path = "old"}), "deleted: text +0 -1");

  // A link has taken the folder's place.
  ASSERT_TRUE(remove_tree(root + "/docs"));
  write("moved/file", "one\ntwo\n");
  ASSERT_TRUE(write_file(folder / "secret", "hush\n"));
  // One target holds another file named file within the repository, the other leads out of it. In
  // both cases docs/file has to count as gone, and nothing behind the link may be shown.
  for (const char* target : {"moved", ".."}) {
    (void)remove_file(root + "/docs");
    ASSERT_EQ(::symlink(target, (root + "/docs").c_str()), 0);
    for (const std::string& from : {root, root + "/moved"}) {
      const std::string place = place_for_git(from, root + "/docs/file", CancelToken::none());
      EXPECT_EQ(place, root + "/docs/file");
      // 38 characters reach just into the line "deleted file mode".
      EXPECT_EQ(git_file_diff({.folder = from, .file = place}, CancelToken::none())
                    .patch.value_or("")
                    .substr(0, 38),
                "diff --git a/docs/file b/docs/file\ndel");
    }
    EXPECT_EQ(show("docs/secret"), "?: unsupported") << "as for what isn't there";
  }
  EXPECT_EQ(place_for_git(folder.path(), root + "/docs/secret", CancelToken::none()), folder / "secret")
      << "no repository has the link";
}

TEST_F(GitDiffTest, ShowsWhatIsThereBeforeTheFirstCommitAndInAConflict) {
  write("file", "one\n");
  git({"add", "file"});
  // With no commit yet, the file is compared with an empty tree.
  EXPECT_EQ(show("file"), "added: text +1 -0");
  commit();
  git({"checkout", "-q", "-b", "side"});
  write("file", "side\n");
  commit();
  git({"checkout", "-q", "main"});
  write("file", "main\n");
  commit();
  EXPECT_FALSE(try_git({"merge", "side"}));
  // The last commit's line "main" stays; the three conflict markers and "side" are the four new
  // ones, whatever the scope, as a conflict is compared with HEAD.
  for (const char* scope : {"all", "unstaged", "staged"})
    EXPECT_EQ(show("file", {.scope = scope}), "conflict: text +4 -0") << scope;
}

TEST_F(GitDiffTest, ReadsEveryVersionOfAFile) {
  // A zero byte and one that isn't UTF-8 have to come back unchanged; the explicit length keeps
  // the string from ending at the zero.
  const std::string bytes("\xff\0old", 5);
  write("a/b", bytes);
  commit();
  write("a/b", "staged");
  git({"add", "-A"});
  write("a/b", "now");
  ASSERT_EQ(::symlink("a/b", (root + "/link").c_str()), 0);
  ASSERT_EQ(::symlink("a", (root + "/folder").c_str()), 0);
  EXPECT_EQ(blob("a/b", "head"), bytes);
  EXPECT_EQ(blob("./a/b", "index"), "staged");
  EXPECT_EQ(blob("a/b", "worktree"), "now");
  EXPECT_EQ(blob("a/b", trim(git({"rev-parse", "HEAD"}))), bytes);
  // A link on the way is followed here as long as it stays inside, unlike in the diff, where such
  // a file counts as gone.
  EXPECT_EQ(blob("folder/b", "worktree"), "now");
  // Folders, links themselves, absolute paths and ones with ".." give nothing; "HEAD@{0}" fails
  // because "@" and braces aren't allowed in a revision.
  const std::pair<const char*, const char*> refused[] = {
      {"a", "head"},        {"a", "worktree"},     {"link", "worktree"},   {"../x", "worktree"},
      {"/a/b", "worktree"}, {"a/../../x", "head"}, {"", "head"},           {"a/b", "^HEAD"},
      {"a/b", "--help"},    {"a/b", "HEAD@{0}"},   {"missing", "worktree"}};
  for (const auto& [path, revision] : refused) EXPECT_EQ(blob(path, revision), "(none)") << path << revision;
}

}  // namespace
}  // namespace corvid
