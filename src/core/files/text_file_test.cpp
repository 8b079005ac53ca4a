#include "core/files/text_file.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>

#include "base/task.h"
#include "base/text.h"
#include "core/files/rules.h"
#include "os/file.h"
#include "os/temporary_folder.h"
#include "tools/file_mutation_queue.h"

namespace corvid {
namespace {

struct TextFile : testing::Test {
  std::string save(const std::string& path, std::string_view text, std::string_view base) const {
    const auto saved = save_text_file(path, text, base, CancelToken::none());
    return saved ? "saved" : fmt::format("{} {}", saved.error().status, saved.error().reason);
  }

  const TemporaryFolder folder;
  const std::string file = folder / "a";
};

TEST_F(TextFile, ComesBackAsItWasButForTheWords) {
  write_file(file, "\uFEFFx\r\ny\r\n", 0750).value();
  const TextEditRead read = read_text_for_edit(file);
  EXPECT_EQ(read.text, "x\ny\n");
  EXPECT_TRUE(read.bom);
  EXPECT_EQ(read.line_ending, "crlf");
  EXPECT_EQ(save(file, "a\nb", to_lower_ascii(*read.sha256)), "saved");
  EXPECT_EQ(read_file(file).value(), "\uFEFFa\r\nb");
  struct stat info;
  ASSERT_EQ(stat(file.c_str(), &info), 0);
  EXPECT_EQ(info.st_mode & 0777, 0750);
  EXPECT_EQ(save(file, "c", *read.sha256), "409 conflict");
  EXPECT_EQ(list_folder(folder.path())->size(), 1);  // neither lock nor temporary file
}

TEST_F(TextFile, IsSavedBesideAFileThatIsCalledLikeItsLock) {
  write_file(file, "x").value();
  write_file(file + ".lock", "versions").value();
  EXPECT_EQ(save(file, "y", sha256_hex("x")), "saved");
  EXPECT_EQ(read_file(file + ".lock").value(), "versions");
}

TEST_F(TextFile, TellsWhyItCantBeEdited) {
  const struct {
    std::string_view name, content, reason;
  } cases[] = {{"utf16", "\xFF\xFEx", "encoding"},
               {"latin", "\xE9", "encoding"},
               {"nul", std::string_view("a\0", 2), "binary"}};
  for (const auto& [name, content, reason] : cases) {
    write_file(folder / std::string(name), content).value();
    EXPECT_EQ(read_text_for_edit(folder / std::string(name)).reason, reason);
  }
  write_file(file, std::string(text_edit_limit, 'x')).value();
  EXPECT_TRUE(read_text_for_edit(file).editable);
  write_file(file, std::string(text_edit_limit + 1, 'x')).value();
  EXPECT_EQ(read_text_for_edit(file).reason, "size");
  std::filesystem::create_symlink(file, folder / "link");
  EXPECT_EQ(read_text_for_edit(folder / "link").reason, "symlink");
  ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
  EXPECT_EQ(read_text_for_edit(folder / "pipe").reason, "access");

  EXPECT_EQ(save(folder / "gone/missing", "", ""), "404 missing");
  EXPECT_FALSE(exists(folder / "gone"));
  EXPECT_EQ(save(folder / "link", "", ""), "400 symlink");
  EXPECT_EQ(save(folder / "pipe", "", ""), "400 access");
  EXPECT_EQ(save(file, "\r\n", ""), "400 invalid");
}

TEST_F(TextFile, WaitsForTheAgentsTurn) {
  write_file(file, "x").value();
  std::string outcome;
  TaskGroup person;
  {
    const auto agents_turn = take_file_turn(file, CancelToken::none());
    (void)person.start("person", [&] { outcome = save(file, "person", sha256_hex("x")); });
    EXPECT_FALSE(person.wait_for(std::chrono::milliseconds(20)));
    write_file(file, "agent").value();
  }
  person.wait();
  EXPECT_EQ(outcome, "409 conflict");
  EXPECT_EQ(read_file(file).value(), "agent");
}

}  // namespace
}  // namespace corvid
