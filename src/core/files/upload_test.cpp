/*
 * Tests the path checks with a table of paths and expected messages, and the conflict query and
 * the writer against a real temporary folder. The second test builds on itself: each step relies
 * on the files that the earlier ones left.
 */
#include "core/files/upload.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

using testing::ElementsAre;

TEST(Uploads, JudgeAllPathsFirst) {
  const struct {
    std::vector<std::string> paths;
    std::string_view error;
  } cases[] = {
      {{}, "No files selected"},
      {{"a", "/b"}, "Upload paths must be relative: /b"},
      {{"a\\b"}, "Upload paths must be relative: a\\b"},
      {{"a//b"}, "Invalid file name: (empty) in a//b"},
      {{"../x.txt"}, "Invalid file name: .. in ../x.txt"},
      {{"a/.Git/x"}, "Cannot upload into .git: a/.Git/x"},
      {{"a", "A", "a"}, "Duplicate file name in upload: a"},
      {{"docs", "docs/a"}, "docs is both a file and a folder in the upload"},
      {{"docs/a", "docs-a", "b"}, ""},
  };
  // A success counts as the empty message, so the last row expects "docs-a" not to be taken for
  // part of docs.
  for (const auto& [paths, error] : cases) {
    const auto result = validate_upload_paths(paths);
    EXPECT_EQ(result ? "" : result.error().message, error);
  }
}

TEST(Uploads, ReplaceOnlyFiles) {
  const TemporaryFolder folder;
  const std::string root = folder.path();
  const auto upload = [&](const std::string& path, Existing existing) {
    const auto written = write_upload_file(root, path, "new", existing, CancelToken::none());
    return written ? "written" : written.error().message;
  };
  EXPECT_EQ(upload("new/docs/a", Existing::kept), "written");
  write_file(folder / "old", "old", 0700).value();
  std::filesystem::create_symlink("old", folder / "link");
  // The paths below old, link and none aren't reported, because no real folder leads to them.
  const UploadConflicts found =
      check_upload_conflicts(root, {"old", "new", "link", "old/x", "link/x", "none/x"});
  EXPECT_THAT(found.conflicts, ElementsAre("old", "new", "link"));
  EXPECT_THAT(found.non_replaceable, ElementsAre("new", "link"));

  EXPECT_EQ(upload("old", Existing::kept), "File exists");
  EXPECT_EQ(upload("link", Existing::replaced), "Cannot replace a directory or symbolic link");
  EXPECT_EQ(upload("old/x", Existing::kept), "old is not a folder");
  // The refused uploads, also the one through the link, have left the file as it was.
  EXPECT_EQ(read_file(folder / "old").value(), "old");
  EXPECT_EQ(upload("old", Existing::replaced), "written");
  EXPECT_EQ(read_file(folder / "old").value(), "new");
  // The 0700 from the first write has outlived the replacement.
  EXPECT_EQ(std::filesystem::status(folder / "old").permissions(), std::filesystem::perms::owner_all);
  // Only new, old and link: no temporary file stays behind.
  EXPECT_EQ(list_folder(root)->size(), 3);
}

}  // namespace
}  // namespace corvid
