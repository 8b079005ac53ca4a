#include "tools/environment.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "base/time.h"
#include "os/path.h"
#include "os/temporary_folder.h"
#include "tools/kept_outputs.h"

namespace corvid {
namespace {

using testing::ElementsAre;
const CancelToken& none = CancelToken::none();

struct Project {
  Project() { add_allowed_root(roots, folder / "work"); }

  const TemporaryFolder folder;
  AllowedRoots roots;
  HarnessEnv env{folder / "work", roots};
};

TEST(HarnessEnv, ResolvesPathsWithoutLookingAtFiles) {
  const AllowedRoots roots;
  const HarnessEnv env("/w", roots);
  const std::string home = home_dir().value();
  const std::pair<const char*, std::string> cases[] = {
      {"", "/w"},           {"a/./b/../c", "/w/a/c"},
      {"../../..", "/"},    {"~", home},
      {"~/x", home + "/x"}, {"~x", "/w/~x"},
      {"file://", "/w"},    {"file:///tmp/x", "/tmp/x"},
      {"file://x", "/w/x"}, {"file:///a/%20", "/a/%20"},
      {"a\\b", "/w/a\\b"},
  };
  for (const auto& [text, path] : cases) EXPECT_EQ(env.resolve_path(text, none), path) << text;
}

TEST(HarnessEnv, NoOperationReachesWhatLiesOutside) {
  const Project project;
  const TemporaryFolder& folder = project.folder;
  const HarnessEnv& env = project.env;
  ASSERT_TRUE(write_file(folder / "secret", "old"));
  ASSERT_TRUE(create_folders(folder / "work"));
  folder.link("../secret", "work/link");
  folder.link("../new", "work/dangling");
  folder.link("..", "work/up");

  for (const std::string path : {"../secret", "link", "dangling", "up/secret", "up/new/file"}) {
    const FsError refused{"path is outside the allowed roots", path, ErrorKind::permission_denied};
    EXPECT_EQ(env.read_text_file(path, none).error(), refused);
    EXPECT_EQ(env.open_file(path, none).error(), refused);
    EXPECT_EQ(env.write_file(path, "x", none).error(), refused);
    EXPECT_EQ(env.append_file(path, "x", none).error(), refused);
    EXPECT_EQ(env.truncate_file(path, 0, none).error(), refused);
    EXPECT_EQ(env.create_dir(path, {.recursive = true}, none).error(), refused);
    EXPECT_EQ(env.list_dir(path, none).error(), refused);
    EXPECT_EQ(env.canonicalize_path(path, none).error(), refused);
  }
  for (const std::string path : {"../secret", "up/secret"}) {
    EXPECT_FALSE(env.stat_path(path, none));
    EXPECT_FALSE(env.remove_path(path, {.recursive = true}, none));
    EXPECT_FALSE(env.rename_path("link", path, none));
    EXPECT_FALSE(env.rename_path(path, "mine", none));
  }

  // Links themselves are ours.
  EXPECT_EQ(env.stat_path("link", none)->kind, FileKind::link);
  EXPECT_TRUE(env.path_exists("dangling", none).value());
  EXPECT_TRUE(env.rename_path("link", "renamed", none));
  EXPECT_TRUE(env.remove_path("renamed", {}, none));
  EXPECT_TRUE(env.remove_path("up", {.recursive = true}, none));
  EXPECT_EQ(read_file(folder / "secret"), "old");
  EXPECT_FALSE(exists(folder / "new"));
}

TEST(HarnessEnv, SomePlacesMayOnlyBeRead) {
  const TemporaryFolder folder;
  ASSERT_TRUE(write_file(folder / "skill/SKILL.md", "how to"));
  ASSERT_TRUE(create_folders(folder / "work"));
  folder.link("work", "project");
  AllowedRoots roots;
  add_allowed_root(roots, folder / "project");
  add_allowed_root(roots, folder / "skill", RootUse::read);
  const HarnessEnv env(folder / "project", roots);
  EXPECT_EQ(env.read_text_file("../skill/SKILL.md", none), "how to");
  EXPECT_TRUE(env.list_dir("../skill", none));
  EXPECT_FALSE(env.write_file("../skill/SKILL.md", "x", none));
  EXPECT_FALSE(env.remove_path("../skill/SKILL.md", {}, none));
  // The project was opened through a link, which lies elsewhere.
  EXPECT_EQ(env.stat_path(".", none)->kind, FileKind::folder);
  EXPECT_FALSE(env.remove_path(".", {}, none));
}

TEST(HarnessEnv, WorksWithFiles) {
  const Project project;
  const HarnessEnv& env = project.env;
  ASSERT_TRUE(env.write_file("a/b/text", "one\r\ntwo\n", none));
  EXPECT_TRUE(env.append_file("a/b/text", "three", none));
  EXPECT_THAT(env.read_file_lines("a/b/text", {}, none).value(), ElementsAre("one\r", "two", "three"));
  EXPECT_THAT(env.read_file_lines("a/b/text", 1, none).value(), ElementsAre("one\r"));
  EXPECT_TRUE(env.truncate_file("a/b/text", 9, none));
  EXPECT_EQ(env.truncate_file("a/b/text", 10, none).error().message, "truncation cannot grow a file");
  EXPECT_THAT(env.read_file_lines("a/b/text", {}, none).value(), ElementsAre("one\r", "two"));

  ASSERT_TRUE(env.write_file("bytes", "ab\xff", none));
  EXPECT_EQ(env.read_text_file("bytes", none).error().text(),
            "invalid: invalid utf-8: bad sequence at byte 2 (path: " + project.folder / "work/bytes" + ")");
  EXPECT_EQ(env.read_file_bytes("bytes", none), "ab\xff");

  EXPECT_EQ(env.create_dir("a", {}, none).error().kind, ErrorKind::exists);
  EXPECT_EQ(env.create_dir("c/d", {}, none).error().kind, ErrorKind::not_found);
  EXPECT_FALSE(env.remove_path("a", {}, none));
  EXPECT_TRUE(env.remove_path("a", {.recursive = true}, none));
  EXPECT_TRUE(env.remove_path("a", {.force = true}, none));
  EXPECT_EQ(env.remove_path("a", {}, none).error().kind, ErrorKind::not_found);
  EXPECT_FALSE(env.path_exists("a", none).value());
}

TEST(HarnessEnv, TemporaryFilesAreItsOwnAndSecret) {
  Project project;
  HarnessEnv& env = project.env;
  const std::string path = env.create_temp_file("bash-", ".log", none).value();
  EXPECT_THAT(path, testing::MatchesRegex(".*/tmp-[0-9a-f]{32}/bash-[0-9a-f]{32}\\.log"));
  struct stat file{}, folder{};
  EXPECT_EQ(::stat(path.c_str(), &file), 0);
  EXPECT_EQ(::stat(parent_path(path).c_str(), &folder), 0);
  EXPECT_EQ(file.st_mode & 0777, 0600u);
  EXPECT_EQ(folder.st_mode & 0777, 0700u);
  EXPECT_TRUE(env.append_file(path, "x", none));
  // Another session, after a restart.
  EXPECT_EQ(Project().env.read_text_file(path, none), "x");
  EXPECT_FALSE(Project().env.append_file(path, "x", none));
  EXPECT_FALSE(env.append_file(parent_path(parent_path(path)) + "/other", "x", none));
  EXPECT_TRUE(env.remove_path(parent_path(path), {.recursive = true}, none));
}

TEST(KeptOutputs, GoWhenTheyAreOldOrTooMany) {
  const TemporaryFolder temporary;
  const std::string usual = temporary_directory();
  ::setenv("TMPDIR", temporary.path().c_str(), 1);
  Project project;
  const int64_t now = now_ms(), day = 24 * 60 * 60 * 1000;
  std::vector<std::string> paths;
  for (const int age : {0, 1, 2, 8}) {
    paths.push_back(project.env.create_temp_file("bash-", ".log", none).value());
    ASSERT_TRUE(project.env.append_file(paths.back(), "1234", none));
    const timespec time{.tv_sec = (now - age * day) / 1000, .tv_nsec = 0};
    const timespec times[]{time, time};
    ASSERT_EQ(::utimensat(AT_FDCWD, paths.back().c_str(), times, 0), 0);
  }
  ASSERT_TRUE(write_file(temporary / "tmp-1/bash-1.log", "of another program"));
  const auto left = [&] {
    std::string left;
    for (const std::string& path : paths) left += exists(path) ? '1' : '0';
    return left;
  };
  tidy_kept_outputs(now, none);
  EXPECT_EQ(left(), "1110");
  tidy_kept_outputs(now, none, 8);
  EXPECT_EQ(left(), "1100");
  EXPECT_TRUE(exists(temporary / "tmp-1/bash-1.log"));
  ::setenv("TMPDIR", usual.c_str(), 1);
}

TEST(HarnessEnv, ACancelledCallTouchesNothing) {
  Project project;
  CancelToken cancel;
  cancel.cancel();
  EXPECT_EQ(project.env.write_file("a", "x", cancel).error(),
            (FsError{"operation aborted", "a", ErrorKind::cancelled}));
  EXPECT_EQ(project.env.create_temp_dir(cancel).error().text(), "aborted: operation aborted");
  EXPECT_FALSE(exists(project.folder / "work"));
}

}  // namespace
}  // namespace corvid
