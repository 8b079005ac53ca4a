#include "core/resources/packages.h"

#include <gmock/gmock.h>

#include "os/path.h"

namespace corvid {
namespace {

TEST(Packages, BelongIntoFoldersOfTheirOwn) {
  const AgentPaths paths = resolve_agent_paths("/agent", {}).value();
  const std::pair<const char*, const char*> cases[] = {
      {" lodash", "/agent/npm/node_modules/lodash"},
      {"npm:@scope/pkg@next", "/agent/npm/node_modules/@scope/pkg"},
      {"git:host.example/owner/repo@v1", "/agent/git/host.example/owner/repo"},
      {"git@host:owner/repo.git", "/agent/git/host/owner/repo"},
      {"https://me@host.example/owner/repo.git/", "/agent/git/host.example/owner/repo"},
      {"./pkgs/a", "/agent/./pkgs/a"},
      {"/abs/a", "/abs/a"},
  };
  for (const auto& [source, folder] : cases)
    EXPECT_EQ(package_install_dir(paths, "/project", ResourceScope::user, source), folder) << source;

  for (const char* source :
       {"", "npm:", "npm:..", "npm:/etc", "npm:-g", "npm:a//b", "owner/repo", "file:x", "npm:x.tgz", ".",
        "@scope/..", "git:nohost/owner/repo", "git:host.example/owner/../repo", "git:host.example/./repo",
        "https://host.example/repo", "git@..:a/b"})
    EXPECT_FALSE(package_install_dir(paths, "/project", ResourceScope::user, source)) << source;
}

TEST(Packages, AreClonedFromTheAddressWithoutItsRevision) {
  const std::array<const char*, 3> cases[] = {
      {"https://me@host.example:8443/owner/repo.git@v1", "https://me@host.example:8443/owner/repo.git", "v1"},
      {"github:owner/repo@feature/x", "https://github.com/owner/repo", "feature/x"},
      {"git:host.example/owner/repo", "https://host.example/owner/repo", ""},
      {"git@host:owner/repo.git@0a1b", "git@host:owner/repo.git", "0a1b"},
  };
  for (const auto& [source, url, revision] : cases) {
    const auto parsed = parse_package_source(source);
    ASSERT_TRUE(parsed) << source;
    EXPECT_EQ(std::get<GitPackage>(parsed->package).url, url);
    EXPECT_EQ(std::get<GitPackage>(parsed->package).revision.value_or(""), revision);
  }
}

}  // namespace
}  // namespace corvid
