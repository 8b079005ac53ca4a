#include "core/git/worktrees.h"

#include "base/text.h"
#include "core/git/git_fixture.h"

namespace corvid {
namespace {

struct WorktreesTest : GitTest {
  /// What is checked out there: "branch, the remote's that it follows, last commit".
  std::string add(const std::string& branch) const {
    const std::string path = worktree_path(root, branch);
    const auto added = add_git_worktree(root, path, branch, CancelToken::none());
    if (!added) return added.error().message;
    const std::string branches =
        git({"-C", path, "for-each-ref", "--format=%(HEAD)%(refname:short), %(upstream:short), %(subject)"});
    for (std::string_view line : split(branches, '\n'))
      if (skip_prefix(line, "*")) return std::string(line);
    return "no branch";
  }
};

TEST_F(WorktreesTest, HoldTheBranchOfWhoeverHasIt) {
  commit("ours");
  git({"branch", "own"});
  const std::string theirs(trim(git({"commit-tree", "-m", "theirs", "HEAD^{tree}"})));
  for (const char* remote : {"origin", "fork"}) git({"remote", "add", remote, "/nowhere"});
  for (const char* branch : {"origin/feature", "origin/fix/it", "origin/both", "fork/both"})
    git({"update-ref", fmt::format("refs/remotes/{}", branch), theirs});
  EXPECT_EQ(add("own"), "own, , ours");
  EXPECT_EQ(add("feature"), "feature, origin/feature, theirs");
  EXPECT_EQ(add("origin/fix/it"), "fix/it, origin/fix/it, theirs");
  EXPECT_EQ(add("new"), "new, , ours");
  EXPECT_EQ(add("both"), "Several remotes have this branch: fork/both, origin/both");
  EXPECT_EQ(add("fork/both"), "both, fork/both, theirs");
}

}  // namespace
}  // namespace corvid
