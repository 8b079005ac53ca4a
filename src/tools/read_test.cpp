/*
 * Runs the read tool on small files in a temporary folder and compares its answers word for word.
 * The cases cover windows of lines, binary files, the notes where an answer stops, pieces of large
 * files, names that look alike, and images. Since whole texts are compared, a change to the
 * wording of a note or to the format of a size has to be made here too.
 */
#include <gmock/gmock.h>

#include "base/text.h"
#include "tools/image_type.h"
#include "tools/tool_fixture.h"

namespace corvid {
namespace {

using namespace std::literals;

// Failures come back from read() as text too, so one table can hold answers and errors.
struct ReadTool : testing::Test, ToolFixture {
  std::string read(const std::string& arguments) { return call(read_tool, arguments); }
  void write(std::string_view name, std::string_view content) {
    ASSERT_TRUE(write_file(folder / name, content));
  }
};

TEST_F(ReadTool, ShowsTheLinesAskedFor) {
  // Three lines: "a", "b" and the empty one behind the last line feed. Offset 3 is therefore valid
  // and offset 4 isn't.
  write("two", "a\nb\n");
  write("empty", "");
  // A stray byte, a whole two-byte character, and the first half of one at the end of the file.
  // Both broken ones become U+FFFD.
  write("bad", "a\xFF\xC3\xA4\xC3");
  const std::pair<const char*, const char*> cases[] = {
      {R"({"path":"two"})", "a\nb\n"},
      {R"({"path":"two","offset":0,"limit":3})", "a\nb\n"},
      {R"({"path":"two","offset":3})", ""},
      {R"({"path":"two","offset":2,"limit":1})", "b\n\n[1 more lines in file. Use offset=3 to continue.]"},
      {R"({"path":"two","limit":0})", "\n\n[3 more lines in file. Use offset=1 to continue.]"},
      {R"({"path":"two","offset":4})", "tool error: Offset 4 is beyond end of file (3 lines total)"},
      {R"({"path":"empty"})", ""},
      {R"({"path":"bad"})", "a\uFFFD\u00E4\uFFFD"},
      {R"({})", "validation error: read input invalid: missing field `path`"},
  };
  for (const auto& [arguments, text] : cases) EXPECT_EQ(read(arguments), text) << arguments;
  EXPECT_EQ(read(R"({"path":"."})"),
            "tool error: is_directory: Is a directory (path: " + folder.path() + ")");
}

TEST_F(ReadTool, OnlyNamesLongBinaryFiles) {
  const std::string zeros(4096, '\0'), words(9000, 'a');
  const std::string binary = "[Binary file, (8.8)KB. Use bash to look into it.]";
  // The true cases are 9000 bytes long, which is 8.8 KB. In the second, the zeros begin at byte
  // 4903, within the 8192 that the tool looks at. The third, 4095 bytes of zeros, is one byte too
  // short to be judged.
  const std::pair<std::string, bool> cases[] = {
      {"%PDF-1.7\n" + words.substr(9), true},
      {words.substr(4097) + zeros + "a", true},
      {zeros.substr(1), false},
      {"\xFF\xFE" + words.substr(4098) + zeros, false},
      {"caf\xE9 \x1B[31mred" + words, false},
  };
  for (const auto& [content, is_binary] : cases) {
    write("file", content);
    EXPECT_EQ(read(R"({"path":"file"})") == binary, is_binary) << content.substr(0, 9);
  }
}

TEST_F(ReadTool, SaysHowToGoOnWhereItStops) {
  std::string lines;
  // 3000 line feeds make 3001 lines.
  for (int i = 1; i <= 3000; ++i) lines += fmt::format("{}\n", i);
  write("lines", lines);
  EXPECT_THAT(read(R"({"path":"lines","offset":2})"),
              testing::EndsWith("\n2001\n\n[Showing lines 2-2001 of 3001. Use offset=2002 to continue.]"));

  write("-my log", "x\n" + std::string(60'000, 'y'));
  EXPECT_EQ(read(R"({"path":"-my log","offset":2})"),
            "[Line 2 is (58.6)KB, exceeds (50.0)KB limit. "
            "Use bash: sed -n '2p' './-my log' | head -c 51200]");
  EXPECT_EQ(read(R"({"path":"-my log"})"),
            "x\n\n[Showing lines 1-1 of 2 ((50.0)KB limit). Use offset=2 to continue.]");
}

// Characters, lines and line feeds fall on the ends of the pieces in which large files are read.
TEST_F(ReadTool, ReadsLargeFilesPieceByPiece) {
  const size_t piece = 1 << 20;
  // Shift 0 puts the second line feed on the last byte of the first piece, and shift 1 on the
  // first byte of the next. Shifts 2 and 3 cut the second euro sign after two bytes and after one.
  for (size_t shift = 0; shift < 4; ++shift) {
    std::string text(piece - 8 + shift, 'x');
    text += "\n\u20AC\u20AC\nend";
    write("large", text);
    EXPECT_EQ(read(R"({"path":"large","offset":2,"limit":1})"),
              "\u20AC\u20AC\n\n[1 more lines in file. Use offset=3 to continue.]");
    EXPECT_EQ(read(R"({"path":"large","offset":3})"), "end");
  }
}

TEST_F(ReadTool, FindsNamesThatLookAlike) {
  write("10.30\u202FPM.png", "narrow");
  // A curly apostrophe and an accent that is a character of its own. The path asked for has
  // neither, so only the last spelling, which changes both, finds it.
  write("it\u2019s cafe\u0301", "curly");
  EXPECT_EQ(read(R"({"path":"@10.30\u00A0PM.png"})"), "narrow");
  EXPECT_EQ(read(R"({"path":"it's caf\u00E9"})"), "curly");
}

TEST_F(ReadTool, AttachesImages) {
  const std::string png = "\x89PNG\r\n\x1A\n\0\0\0\x0DIHDR"s + std::string(17, '\0');
  // The name says text: the type comes from the bytes alone.
  write("still.txt", png + "\0\0\0\0IDAT"s);
  // Differs from the file above in one chunk name, and is shown as text instead of being attached.
  write("moving.png", png + "\0\0\0\0acTL"s);
  const auto result = run(read_tool, R"({"path":"still.txt"})").value();
  ASSERT_EQ(result.content.size(), 2u);
  EXPECT_EQ(std::get<TextContent>(result.content[0]).text, "Read image file [image/png]");
  EXPECT_EQ(std::get<ImageContent>(result.content[1]).data, base64_encode(png + "\0\0\0\0IDAT"s));
  EXPECT_THAT(read(R"({"path":"moving.png"})"), testing::StartsWith("\uFFFDPNG"));

  // The two bitmaps below differ only in their last two bytes, and just one counts as an image.
  const std::string bmp = "BM\0\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\1\0\0\0\1\0\0\0\1\0"s;
  const std::pair<std::string, std::optional<std::string_view>> cases[] = {
      {bmp + "\x18\0"s, "image/bmp"}, {bmp + "\2\0"s, {}},
      {"GIF89a", "image/gif"},        {"GIFs are images", {}},
      {"\xFF\xD8\xFF\xF7", {}},       {"\xFF\xD8\xFF\xE0", "image/jpeg"},
      {"RIFF1234WEBP", "image/webp"}, {"B", {}},
  };
  for (const auto& [bytes, type] : cases) EXPECT_EQ(detect_image_mime(bytes), type) << bytes;
}

}  // namespace
}  // namespace corvid
