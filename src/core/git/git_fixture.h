// A repository to test with.
#pragma once

#include <gmock/gmock.h>

#include "core/git/run.h"
#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid {

class GitTest : public testing::Test {
 protected:
  GitTest() {
    EXPECT_TRUE(run_git(folder.path(), {"init", "-q", "-b", "main", "repo"}, CancelToken::none()));
  }

  /// As somebody whom git knows, whatever is set on this machine.
  Result<std::string> try_git(std::vector<std::string> arguments) const {
    arguments.insert(arguments.begin(), {"-c", "user.name=Ann", "-c", "user.email=ann@example.com", "-c",
                                         "commit.gpgSign=false"});
    return run_git(root, arguments, CancelToken::none());
  }
  /// What it prints; the test fails when git does.
  std::string git(const std::vector<std::string>& arguments) const {
    const auto output = try_git(arguments);
    EXPECT_TRUE(output) << arguments.front() << ": " << output.error().message;
    return output.value_or("");
  }
  void write(const std::string& name, std::string_view text) const {
    ASSERT_TRUE(write_file(root + '/' + name, text));
  }
  void commit(const std::string& message = "change") const {
    git({"add", "-A"});
    git({"commit", "-q", "--allow-empty", "-m", message});
  }

  const TemporaryFolder folder;
  const std::string root = folder / "repo";
};

}  // namespace corvid
