#include "core/git/diff.h"
#include "core/git/git_fixture.h"
#include "core/git/status.h"
#include "core/git/submodules.h"
#include "os/process.h"

namespace corvid {
namespace {

struct ProjectFiltersTest : GitTest {
  ProjectFiltersTest() {
    write("file", "text\n");
    write(".gitattributes", "* filter=a=b.c\n");
    commit();
    git({"init", "-q", "sub"});
    write("sub/file", "text\n");
    write("sub/.gitattributes", "* filter=a=b.c\n");
    git({"-C", "sub", "add", "-A"});
    git({"-C", "sub", "commit", "-q", "-m", "first"});
    commit();
    git({"config", "extensions.worktreeConfig", "true"});
    git({"config", "include.path", "included"});
  }
  void touch_files() const {
    write("file", "text\n");
    write("sub/file", "text\n");
  }
  /// As somebody would in a terminal.
  void run_plain_git(const std::vector<std::string>& arguments) const {
    EXPECT_TRUE(
        run_process({.program = "git", .arguments = arguments, .directory = root}, {}, CancelToken::none()));
  }
};

TEST_F(ProjectFiltersTest, DoNotRunWhereOneOnlyLooks) {
  const std::string trace = folder / "trace";
  const std::string program = fmt::format("touch '{}'; cat", trace);
  const std::vector<std::string> places[] = {{"config"},
                                             {"config", "--worktree"},
                                             {"config", "-f", ".git/included"},
                                             {"config", "-f", "sub/.git/config"}};
  for (const auto& place : places)
    for (const char* name : {"filter.a=b.c.clean", "filter.a=b.c.process"}) {
      SCOPED_TRACE(place.back() + ' ' + name);
      const auto configure = [&](const std::vector<std::string>& arguments) {
        auto all = place;
        all.insert(all.end(), arguments.begin(), arguments.end());
        run_plain_git(all);
      };
      configure({name, program});
      touch_files();
      EXPECT_THAT(git_status(root, LineTotals::counted, CancelToken::none()).files, testing::IsEmpty());
      git_file_diff({.folder = root, .file = root + "/file"}, CancelToken::none());
      EXPECT_FALSE(exists(trace));
      run_plain_git({"status"});
      EXPECT_TRUE(exists(trace)) << "The test would find nothing";
      (void)remove_file(trace);
      configure({"--unset", name});
    }
}

// Their filters would run where git gets more memory.
TEST(FindSubmodules, FailsWhereARepositoryCantBeRead) {
  const std::pair<const char*, bool> answers[] = {
      {"fatal: not a git repository (or any of the parent directories): .git", true},
      {"fatal: Out of memory, malloc failed (tried to allocate 11 bytes)", false},
  };
  for (const auto& [error, is_answer] : answers)
    EXPECT_EQ(find_submodules("/", [&](auto&, auto&) -> Result<std::string> { return fail("{}", error); })
                  .has_value(),
              is_answer)
        << error;
}

TEST_F(ProjectFiltersTest, LeaveThePersonsOwnInPlace) {
  const Environment own{{"GIT_CONFIG_COUNT", "1"},
                        {"GIT_CONFIG_KEY_0", "filter.a=b.c.clean"},
                        {"GIT_CONFIG_VALUE_0", "tr A-Z a-z"}};
  for (const auto& [name, value] : own) setenv(name.c_str(), value.c_str(), 1);
  run_plain_git({"config", "filter.a=b.c.clean", "false"});
  write("file", "TEXT\n");
  const GitStatus status = git_status(root, LineTotals::left_out, CancelToken::none());
  for (const auto& [name, value] : own) unsetenv(name.c_str());
  EXPECT_THAT(status.files, testing::IsEmpty());
}

}  // namespace
}  // namespace corvid
