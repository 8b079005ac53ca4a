#include "server/routes/text.h"

#include <gtest/gtest.h>

namespace corvid::server {
namespace {

TEST(RouteText, MakesFolderNamesOfBranches) {
  EXPECT_EQ(sanitize_worktree_name("feat/ü x~.b_c-d"), "feat---x-.b_c-d");
}

TEST(RouteText, FindsTheModelsOfAProvider) {
  const std::vector<std::string> all{"alpha/one", "alphabet/two", "alpha", "beta/alpha/three", "alpha/one"};
  EXPECT_EQ(model_refs_of_provider(all, "alpha"), (std::vector<std::string>{"alpha/one", "alpha/one"}));
}

TEST(RouteText, TellsMissingFromEmptyGitValues) {
  EXPECT_EQ(git_blob_rev_or_worktree({}), "worktree");
  EXPECT_EQ(git_blob_rev_or_worktree(""), "");
  EXPECT_EQ(git_diff_scope_or_all({}), "all");
  EXPECT_EQ(git_diff_scope_or_all(""), "");
  EXPECT_EQ(non_blank_text(" \t\u00a0\u3000"), std::nullopt);
  EXPECT_EQ(non_blank_text(" a.txt"), " a.txt");
}

TEST(RouteText, ReadsVersions) {
  using Numbers = std::vector<uint64_t>;
  EXPECT_EQ(parse_version_numbers(" v1.2.3-beta.4 "), (Numbers{1, 2, 3}));
  EXPECT_EQ(parse_version_numbers("2.0+build.7"), (Numbers{2, 0}));
  for (const char* text : {"", "v", "V1.2", "1..2", "1.2.", "1.x", "+1", "18446744073709551616"})
    EXPECT_EQ(parse_version_numbers(text), std::nullopt) << text;
}

}  // namespace
}  // namespace corvid::server
