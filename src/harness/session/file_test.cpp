/*
 * Runs the functions for session files against real files, each test in a temporary folder of its
 * own. Files are created with a header and some raw lines, often damaged ones, then appended to,
 * searched or read back through SessionReader. The later tests compare ways of reading with one
 * another: a branch with the whole file, a resumed reader with one that went before, and a reader
 * that reads ahead with a plain one.
 */
#include "harness/session/file.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <random>

#include "harness/session/reader.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

using testing::ElementsAre;
using testing::MatchesRegex;

// Reads to the end, where next() gives a null pointer. An entry whose id is missing or no string
// shows up as "-", so it still counts in the comparisons.
std::vector<std::string> ids_in(const std::string& path) {
  std::vector<std::string> ids;
  auto reader = SessionReader::open(path).value();
  while (const Json* entry = reader.next().value())
    ids.emplace_back(string_member(*entry, "id").value_or("-"));
  return ids;
}

// The lines stand behind the header exactly as given, without a line end being added, so a test
// can leave the last one torn.
std::string new_session(const TemporaryFolder& folder, std::string_view lines = {}) {
  return create_session_file(folder.path(), {.cwd = "/home/ann/proj", .lines = lines}).value();
}

TEST(SessionFile, NamesFolderAndFile) {
  EXPECT_EQ(session_dir_name_for_cwd("/home/ann/proj"), "--home-ann-proj--");
  // Colon, backslash and slash each become a dash, which turns the middle into "C--proj-sub-"
  // between the two outer pairs. Of the path above, the leading slash is dropped first.
  EXPECT_EQ(session_dir_name_for_cwd("C:\\proj/sub/"), "--C--proj-sub---");
  EXPECT_EQ(session_dir_name_for_cwd(""), "----");

  // The system takes no longer names.
  const TemporaryFolder folder;
  // Each round adds 7 bytes, so the loop stops at 406, well above the 255 bytes that common file
  // systems allow for one name.
  std::string deep;
  while (deep.size() < 400) deep += "/项目";
  EXPECT_TRUE(create_session_file(folder.path(), {.cwd = deep}));

  const std::string path = create_session_file(folder.path(), {.cwd = "/w",
                                                               .parent_session = "/p.jsonl",
                                                               .id = "abc",
                                                               .created_ms = 1704164645678,
                                                               .lines = "{\"id\":\"1\"}\n"})
                               .value();
  // The file name carries the creation time with dashes in place of colons and the dot, while the
  // header keeps the usual form. The given lines follow the header unchanged.
  EXPECT_EQ(path, folder / "--w--/2024-01-02T03-04-05-678Z_abc.jsonl");
  EXPECT_EQ(read_file(path),
            R"({"type":"session","version":3,"id":"abc","timestamp":"2024-01-02T03:04:05.678Z",)"
            R"("cwd":"/w","parentSession":"/p.jsonl"})"
            "\n{\"id\":\"1\"}\n");
}

TEST(SessionFile, AnAppendBeginsANewLineBehindOneThatWasCutOff) {
  const TemporaryFolder folder;
  // The write ended inside a character.
  const std::string path = new_session(folder, "{\"id\":\"a\"}\n{\"id\":\"b\",\"text\":\"caf\xC3");
  // The line of b can't be parsed, so a is the last entry, and the next one appended takes it as
  // its parent.
  EXPECT_EQ(last_session_entry_id(path), "a");
  // The caller's own "id" must not win: the entry gets a generated one of eight hex digits, as the
  // list below shows. The line break in the name has to be escaped, or it would split the entry in
  // two.
  ASSERT_TRUE(append_session_entry(path, "session_info", {{"name", "two\nlines"}, {"id", "mine"}}));
  ASSERT_TRUE(append_json_lines(path, {{{"id", "c"}}, {{"id", "d"}}}));
  EXPECT_THAT(ids_in(path), ElementsAre("a", MatchesRegex("[0-9a-f]{8}"), "c", "d"));

  const std::string name_id = ids_in(path)[1];
  const auto is_name = [&](const Json& entry) { return string_member(entry, "id") == name_id; };
  const Json name = find_last_session_entry(path, is_name).value().value();
  EXPECT_THAT(write_json(name),
              MatchesRegex(R"(\{"type":"session_info","name":"two\\nlines","id":"........","parentId":"a",)"
                           R"("timestamp":"....-..-..T..:..:..\....Z"\})"));
}

TEST(SessionFile, FindsTheLastEntryAcrossLongLines) {
  const TemporaryFolder folder;
  const std::string path = new_session(folder);
  // The header has an id too, but it is no entry.
  EXPECT_EQ(last_session_entry_id(path), std::nullopt);
  // A search from the end has to cross 300,000 bytes before it meets the id of this line.
  ASSERT_TRUE(append_json_lines(path, {{{"id", "long"}, {"text", std::string(300'000, 'x')}}}));
  EXPECT_EQ(last_session_entry_id(path), "long");
  // Neither a long line that is no JSON nor an empty one hides the entry before them.
  ASSERT_TRUE(append_session_lines(path, std::string(300'000, '#') + "\n\n"));
  EXPECT_EQ(last_session_entry_id(path), "long");
  // A number is no id: the search passes over this entry, though the reader still delivers it.
  ASSERT_TRUE(append_json_lines(path, {{{"id", 7}}}));
  EXPECT_EQ(last_session_entry_id(path), "long");
  EXPECT_THAT(ids_in(path), ElementsAre("long", "-"));
}

TEST(SessionFile, ADeletedSessionStaysDeleted) {
  const TemporaryFolder folder;
  const std::string path = new_session(folder);
  ASSERT_TRUE(remove_file(path));
  // Appending must not create the file, or a session deleted meanwhile would come back without its
  // header.
  EXPECT_EQ(append_json_lines(path, {{{"id", "a"}}}).error(),
            (Error{"open " + path + ": No such file or directory", ErrorKind::not_found}));
  EXPECT_FALSE(exists(path));
}

TEST(SessionFile, RefusesWhatIsNoSession) {
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  for (const auto& [text, error] : std::map<std::string, std::string>{
           {"", "parse session header " + path + ": EOF while parsing a value at line 1 column 0"},
           {R"({"type":"sessions","id":"a","timestamp":"","cwd":""})", path + " is not a nimbo session"},
           {R"({"type":"session","id":"a","id":"b","timestamp":"","cwd":""})",
            "parse session header " + path + ": duplicate field `id`"}}) {
    ASSERT_TRUE(write_file(path, text));
    EXPECT_THAT(SessionReader::open(path).error().message, testing::StartsWith(error));
    // Appending checks the header first, so a foreign file keeps its exact bytes.
    EXPECT_FALSE(append_session_entry(path, "custom", {}));
    EXPECT_EQ(read_file(path), text);
  }
}

TEST(SessionFile, ReadsWhatAnEditorHasSaved) {
  const TemporaryFolder folder;
  const std::string path = folder / "file";
  // A byte order mark in front and carriage returns at the line ends must disturb neither the
  // header nor the entries.
  const std::string text =
      "\uFEFF{\"type\":\"session\",\"id\":\"s\",\"timestamp\":\"\",\"cwd\":\"/w\"}\r\n{\"id\":\"a\"}\r\n";
  ASSERT_TRUE(write_file(path, text));
  EXPECT_EQ(read_session_header(path).value().id, "s");
  EXPECT_THAT(ids_in(path), ElementsAre("a"));
}

TEST(SessionFile, FindsOnlyWhatLiesInTheSessionsDirectory) {
  const TemporaryFolder folder;
  const std::string sessions = folder / "sessions", outside = folder / "outside/2025_secret.jsonl";
  ASSERT_TRUE(write_file(outside, "{}"));
  const std::string path = create_session_file(sessions, {.cwd = "/w", .id = "abc"}).value();
  // A second way to the same sessions directory, through a link above it.
  ASSERT_EQ(::symlink(folder.path().c_str(), (folder / "link").c_str()), 0);
  // A linked directory among the sessions leads outside; what lies behind it must not be found.
  ASSERT_EQ(::symlink(parent_path(outside).c_str(), (sessions + "/linked").c_str()), 0);

  // A link that is itself a session file in a project's directory does count, even with its target
  // outside, and is returned under its own path.
  const std::string own_link = parent_path(path) + "/2025_own.jsonl";
  ASSERT_EQ(::symlink(outside.c_str(), own_link.c_str()), 0);
  EXPECT_EQ(find_session_path(sessions, "own"), own_link);

  // Cuts off the six characters of ".jsonl".
  const std::string stem(file_name(path).substr(0, file_name(path).size() - 6));
  // The bare id, the file name without its ending, the full path and a detour through the link and
  // ".." all come out as the one plain path.
  for (const std::string& id :
       {std::string("abc"), stem, path, folder / "link/sessions/--w--/../--w--/" + stem + ".jsonl"})
    EXPECT_EQ(find_session_path(folder / "link/sessions", id), path) << id;
  // An id must match as a whole, so "bc" doesn't find "abc". The others are empty, lead outside,
  // name a directory or name no file.
  for (const std::string& id : {std::string(), std::string("bc"), std::string(".."), std::string("secret"),
                                outside, sessions + "/linked/2025_secret.jsonl", sessions, path + "x"})
    EXPECT_EQ(find_session_path(sessions, id), std::nullopt) << id;
}

TEST(SessionFile, GivesABranchAsItStands) {
  const TemporaryFolder folder;
  const std::string a = "{\"type\":\"x\",\"id\":\"a\"}\n", b = "{\"id\":\"b\",\"parentId\":\"a\"}\n";
  // Unusual spacing and the number 1.50 would change if the line were parsed and written again, so
  // they show that branches are copied as text.
  const std::string odd = "{ \"id\" : \"c\", \"parentId\":\"a\", \"n\":1.50 }\n";
  const std::string path = new_session(folder, a + b + odd);
  // Without an id the branch is that of the last entry: c goes back to a, and b is left out.
  EXPECT_EQ(read_branch_lines(path), a + odd);
  EXPECT_EQ(read_branch_lines(path, "b"), a + b);
  const std::string nameless = "{\"parentId\":\"b\"}\n", lost = "{}\n";
  // An entry without an id can still end a branch through its parent. One that has neither is
  // passed over, and the branch ends at b.
  EXPECT_EQ(read_branch_lines(new_session(folder, a + b + nameless)), a + b + nameless);
  EXPECT_EQ(read_branch_lines(new_session(folder, a + b + lost)), a + b);

  // The walk goes from d to c to a, where the later line of that id counts, and its parent d has
  // been visited already, so it stops. The result runs from the far end of the walk to d, not in
  // file order.
  const std::string circle = "{\"id\":\"a\",\"parentId\":\"d\"}\n",
                    last = "{\"id\":\"d\",\"parentId\":\"c\"}\n";
  ASSERT_TRUE(append_session_lines(path, circle + last));
  EXPECT_EQ(read_branch_lines(path), circle + odd + last);
}

TEST(SessionFile, ADamagedLineCostsOnlyItself) {
  // The nested "id" is a decoy that must not be taken for the entry's own. The parent's id is
  // written twice, so that both references to a lost entry can be checked.
  const auto line = [](std::string_view id, std::string_view parent_id, std::string_view text = "") {
    return fmt::format(
        R"({{"type":"x","data":{{"id":"a"}},"id":"{}","parentId":"{}","firstKeptEntryId":"{}","text":"{}"}})",
        id, parent_id, parent_id, text);
  };
  // Writes each entry as "id>parent", or as the id alone when it has no parent, and checks that
  // both references agree.
  const auto tell = [](SessionReader& reader) {
    std::string told;
    while (const Json* entry = reader.next().value()) {
      const std::string_view parent_id = string_member(*entry, "parentId").value();
      EXPECT_EQ(string_member(*entry, "firstKeptEntryId"), parent_id);
      told.append(string_member(*entry, "id").value()).append(parent_id.empty() ? "" : ">");
      told.append(parent_id) += ' ';
    }
    return told;
  };
  // Without its last four characters b ends right behind `"text"`, with its id and parent still
  // legible.
  const std::string a = line("a", ""), b = line("b", "a"), c = line("c", "b"), d = line("d", "b"),
                    torn = b.substr(0, b.size() - 4);
  // Cuts off the closing quote and brace, so the line breaks off inside its text, just behind
  // `end`. What follows then looks like more of that text.
  const auto torn_behind = [&](std::string_view end) {
    const std::string whole = line("b", "a", end);
    return whole.substr(0, whole.size() - 2);
  };
  struct Case {
    std::string damaged, entries, branch;
  };
  // Two branches begin at b: c, and d, which comes when the rest has been read.
  for (const auto& [damaged, entries, branch] : {
           // The byte FF occurs nowhere in UTF-8, so b is lost and its children c and d move up to
           // a. In the next case two lost lines follow each other, and c climbs from e over b to
           // a.
           Case{line("b", "a", "\xFF") + '\n' + c, "a c>a d>a ", "a d>a "},
           Case{line("b", "a", "\xFF") + '\n' + line("e", "b", "\xFF") + '\n' + line("c", "e"), "a c>a d>a ",
                "a d>a "},
           Case{b + c, "a b>a c>b d>b ", "a b>a d>b "},  // somebody went on without a new line
           Case{torn + c, "a c>a d>a ", "a d>a "},       // and behind a torn one
           // Also where the next one seems to stand within it.
           Case{line("b", "a", "one, ") + c, "a b>a c>b d>b ", "a b>a d>b "},
           Case{torn_behind("a blank ") + c, "a c>a d>a ", "a d>a "},
           Case{torn_behind("a comma,") + c, "a c>a d>a ", "a d>a "},
           Case{torn_behind("a list: [") + c, "a c>a d>a ", "a d>a "},
           Case{torn_behind("a block:[{},") + c, "a c>a d>a ", "a d>a "},
           Case{torn + '\n' + b + '\n' + c, "a b>a c>b d>b ", "a b>a d>b "},  // which was written again
           Case{std::string(9, '\0') + b + '\n' + c, "a b>a c>b d>b ", "a b>a d>b "},  // as after a power cut
       }) {
    const TemporaryFolder folder;
    const std::string path = new_session(folder, a + '\n' + damaged + '\n');
    auto reader = SessionReader::open(path).value();
    const std::string before = tell(reader);
    EXPECT_EQ(last_session_entry_id(path), "c");
    ASSERT_TRUE(append_session_lines(path, d + '\n'));
    // The bookmark must carry what the first reader learned of lost entries: d names b, which was
    // passed before the bookmark, and still has to end up at a.
    auto resumed = SessionReader::resume(path, reader.bookmark()).value();
    EXPECT_EQ(before + tell(resumed), entries);

    // Written to a session of its own, the branch must read with the same links as in the
    // original.
    auto copy = SessionReader::open(new_session(folder, read_branch_lines(path).value())).value();
    EXPECT_EQ(tell(copy), branch);
  }
}

// Lines of all lengths, damaged and joined ones among them, fall on the ends of the parts that threads read.
TEST(SessionFile, ReadsAheadWhatItWouldReadAnyway) {
  // A fixed seed gives the same lines in each run, so a failure can be repeated.
  std::mt19937 random(1);
  std::string lines, parent = "";
  // Nine million bytes are more than twice LinesAhead::least.
  for (int i = 0; lines.size() < 9'000'000; ++i) {
    // Every 97th line may grow to almost 1.5 million bytes, longer than a part of 512 KiB, so that
    // some parts can lie wholly within one line.
    const size_t length = i % 97 == 0 ? random() % 1'500'000 : random() % 300;
    const std::string id = std::to_string(i), text(length, 'x');
    lines += fmt::format(R"({{"type":"x","id":"{}","parentId":"{}","text":"{}"}})", id, parent, text);
    // Every 31st entry loses its closing brace, and every 53rd has no line end, so the next one is
    // joined to it. Entry 0 has both faults.
    if (i % 31 == 0) lines.pop_back();
    if (i % 53 != 0) lines += i % 17 == 0 ? "\r\n \n" : "\n";
    parent = id;
  }
  const TemporaryFolder folder;
  const std::string path = new_session(folder, lines);
  auto plain = SessionReader::open(path).value(), ahead = SessionReader::open(path).value();
  ahead.read_ahead();
  while (const Json* entry = plain.next().value()) {
    const Json* other = ahead.next().value();
    ASSERT_TRUE(other && *other == *entry) << string_member(*entry, "id").value();
    ASSERT_EQ(ahead.offset(), plain.offset());
    ASSERT_EQ(ahead.line(), plain.line());
    ASSERT_EQ(ahead.names_damaged(), plain.names_damaged());
  }
  // The loop ends with the plain reader; this shows that the other one has nothing more to give.
  EXPECT_EQ(ahead.next().value(), nullptr);
  EXPECT_EQ(ahead.bookmark().offset, plain.bookmark().offset);
}

}  // namespace
}  // namespace corvid
