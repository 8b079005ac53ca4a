#include "tools/environment.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "os/path.h"
#include "os/temporary_folder.h"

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
  EXPECT_FALSE(env.append_file(parent_path(parent_path(path)) + "/other", "x", none));
  EXPECT_TRUE(env.remove_path(parent_path(path), {.recursive = true}, none));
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
