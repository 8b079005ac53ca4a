#include "core/files/preview.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

struct Preview : testing::Test {
  // All pages together, with a bar between them.
  std::string pages(std::string_view content) const {
    write_file(file, content).value();
    std::string all;
    for (uint64_t offset = 0;;) {
      const TextPreview page = read_text_preview(file, offset).value();
      all += page.binary ? "binary" : page.content;
      if (!page.truncated) return all;
      EXPECT_GT(page.next_offset, offset);
      all += '|';
      offset = page.next_offset;
    }
  }
  const TemporaryFolder folder;
  const std::string file = folder / "data";
};

TEST_F(Preview, CutsNoCharacter) {
  const std::string fill((256 << 10) - 1, 'x');
  EXPECT_EQ(pages(fill + "€y"), fill + "|€y");
  EXPECT_EQ(pages(fill + "\xFFy"), fill + "\uFFFD|y");
  std::string wide = "\xFF\xFE";
  while (wide.size() < (256 << 10) - 2) wide += std::string_view("x\0", 2);
  const std::string before(wide.size() / 2 - 1, 'x');
  EXPECT_EQ(pages(wide + std::string("\x3D\xD8\x00\xDE!\0", 6)), before + "|😀!");
  EXPECT_EQ(pages(std::string("\xFE\xFF\0A\0B", 6)), "AB");
  // Continuation bytes only: no page may stand still.
  EXPECT_EQ(pages(std::string(300 << 10, '\x80')).size(), 3 * (300 << 10) + 1);
}

TEST_F(Preview, TellsWhatIsNoText) {
  EXPECT_EQ(pages(""), "");
  EXPECT_EQ(pages(std::string(7999, 'x') + '\0'), "binary");
  EXPECT_EQ(pages(std::string(8000, 'x') + '\0').size(), 8001);
  EXPECT_EQ(read_text_preview(file, 8001)->next_offset, 8001);
  EXPECT_EQ(read_text_preview(file, 8002).error().message, "Invalid text preview offset");
  ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
  EXPECT_FALSE(read_text_preview(folder / "pipe", 0));
}

}  // namespace
}  // namespace corvid
