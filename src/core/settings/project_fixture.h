// For tests: a user with a home and an agent directory, and a project in a repository.
#pragma once

#include <gmock/gmock.h>

#include <cstdlib>

#include "core/settings/paths.h"
#include "os/temporary_folder.h"

namespace corvid {

class ProjectTest : public testing::Test {
 protected:
  ProjectTest() {
    ::setenv("HOME", (folder / "home").c_str(), 1);
    EXPECT_TRUE(create_folders(project));
  }
  ~ProjectTest() override { ::setenv("HOME", home_before_.c_str(), 1); }

  void write(std::string_view name, std::string_view text) const {
    ASSERT_TRUE(write_file(folder / name, text));
  }

  const TemporaryFolder folder;
  const AgentPaths paths = resolve_agent_paths(folder / "agent", {}).value();
  const std::string project = folder / "repo/app";

 private:
  const std::string home_before_ = home_dir().value_or("");
};

}  // namespace corvid
