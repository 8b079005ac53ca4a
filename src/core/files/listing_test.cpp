#include "core/files/listing.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

std::vector<std::string> names_in(const std::string& folder, bool include_noise) {
  std::vector<std::string> names;
  const DirectoryListing listing = list_directory(folder, include_noise).value();
  for (const FileEntry& entry : listing.entries) names.push_back(entry.name + (entry.is_dir ? "/" : ""));
  return names;
}

TEST(DirectoryListing, ShowsWhatPeopleLookFor) {
  const TemporaryFolder folder;
  for (const char* name : {"a", "A", ".git", "node_modules"}) create_folder(folder / name).value();
  for (const char* name : {"b.txt", "Zed.md", ".env", ".DS_Store", "-n", "q\"#%\n"})
    write_file(folder / name, "123").value();
  std::filesystem::create_symlink("a", folder / "link");
  std::filesystem::create_symlink("nowhere", folder / "dangling");
  EXPECT_THAT(names_in(folder.path(), false),
              testing::ElementsAre("A/", "a/", "link/", "-n", ".env", "Zed.md", "b.txt", "q\"#%\n"));
  EXPECT_THAT(names_in(folder.path(), true), testing::Contains("node_modules/"));
  EXPECT_EQ(list_directory(folder / "b.txt", false).error().message, "Not a directory");
  EXPECT_THAT(list_directory(folder / "missing", false).error().message, testing::StartsWith("stat "));
}

TEST(FileMeta, SaysHowAFileIsShown) {
  const TemporaryFolder folder;
  write_file(folder / "Report.DOCX", "x").value();
  write_file(folder / "notes", "x").value();
  EXPECT_EQ(read_file_meta(folder / "Report.DOCX")->preview_kind, "docx");
  EXPECT_THAT(write_json(to_json(read_file_meta(folder / "notes").value())),
              testing::EndsWith(R"("language":"text","mime":"text/plain","previewKind":null})"));
}

}  // namespace
}  // namespace corvid
