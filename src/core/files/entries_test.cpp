/*
 * Tries the four operations on real files in a temporary folder that each test gets anew. Many
 * expectations compare a short text, either the new path or the refusal. The disk is looked at
 * afterwards where a refusal must have changed nothing or a deletion must have spared something.
 */
#include "core/files/entries.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

struct Entries : testing::Test {
  // What became of it: the new path below the folder, or why not.
  std::string told(const Result<std::string>& result) const {
    // The 1 is for the slash behind the folder's path, so /tmp/x/a/b is told as a/b.
    return result ? result->substr(folder.path().size() + 1) : result.error().message;
  }
  const TemporaryFolder folder;
};

TEST_F(Entries, NeverTakeAnothersPlace) {
  const std::string root = folder.path(), a = folder / "a", file = folder / "file";
  EXPECT_EQ(told(create_folder(root, " a ")), "a");
  EXPECT_EQ(told(create_folder(root, "A2")), "A2");
  write_file(file, "text").value();
  write_file(folder / "a/file", "other").value();
  EXPECT_EQ(told(create_folder(root, "file")), "An entry with that name already exists");
  // Neither capitals nor a dot at the end hide the name.
  EXPECT_EQ(told(create_folder(root, ".Git.")), "Refusing to name a folder .git");
  EXPECT_EQ(told(rename_entry(file, "a")), "An entry with that name already exists");
  EXPECT_EQ(told(rename_entry(file, ".git")), "Refusing to name an entry .git");
  EXPECT_EQ(told(rename_entry("/", "x")), "Cannot rename a filesystem root");
  EXPECT_EQ(told(move_entry(file, a)), "An entry with that name already exists in that folder");
  EXPECT_EQ(told(move_entry(a, file)), "The destination is not a folder");
  // After the refused move, the file that was in the way still has its own text.
  EXPECT_EQ(read_file(folder / "a/file").value(), "other");
  EXPECT_EQ(told(rename_entry(file, "-n \"x\"")), "-n \"x\"");
  EXPECT_EQ(told(move_entry(folder / "-n \"x\"", a)), "a/-n \"x\"");
}

TEST_F(Entries, StayOutOfRepositoriesAndThemselves) {
  create_folders(folder / "a/b").value();
  create_folders(folder / "a/.git/b").value();
  EXPECT_EQ(told(move_entry(folder / "a", folder / "a/b")), "Cannot move a folder into itself");
  // The destination's last name is b, so its whole path has to be searched for .git.
  EXPECT_EQ(told(move_entry(folder / "a/b", folder / "a/.git/b")), "Refusing to touch .git");
  EXPECT_EQ(told(rename_entry(folder / "a/.git", "x")), "Refusing to touch .git");
  EXPECT_EQ(delete_entry(folder / "a/.git").error().message, "Refusing to touch .git");
}

TEST_F(Entries, OfALinkOnlyTheLinkIsDeleted) {
  create_folders(folder / "a").value();
  write_file(folder / "a/file", "text").value();
  std::filesystem::create_directory_symlink(folder / "a", folder / "link");
  EXPECT_TRUE(delete_entry(folder / "link"));
  EXPECT_TRUE(is_file(folder / "a/file"));
  // The link is gone by now, and deleting what isn't there is an error.
  EXPECT_FALSE(delete_entry(folder / "link"));
  EXPECT_TRUE(delete_entry(folder / "a"));
  EXPECT_FALSE(exists(folder / "a"));
}

}  // namespace
}  // namespace corvid
