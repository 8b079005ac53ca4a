// A person at home, a project, and a repository to install from.
#pragma once

#include <cstdlib>

#include "core/git/git_fixture.h"
#include "core/settings/paths.h"

namespace corvid {

class InstallTest : public GitTest {
 protected:
  InstallTest() {
    ::setenv("HOME", home.c_str(), 1);
    EXPECT_TRUE(create_folders(project));
    EXPECT_TRUE(create_folders(home));
  }
  ~InstallTest() override { ::setenv("HOME", home_before_.c_str(), 1); }

  const std::string home = folder / "home";
  const std::string project = folder / "project";
  const AgentPaths paths = resolve_agent_paths(folder / "agent", {}).value();

 private:
  const std::string home_before_ = home_dir().value_or("");
};

}  // namespace corvid
