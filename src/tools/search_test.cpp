// What the searching tools find with many threads, against a plain search one after another.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <deque>
#include <fstream>
#include <random>

#include "base/task.h"
#include "base/text.h"
#include "tools/tool_fixture.h"
#include "tools/truncation.h"

namespace corvid {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

// Both helpers give the answer as text, errors included, so that it can be compared with the plain
// searches below.
struct Search : testing::Test, ToolFixture {
  void write(const std::string& name, std::string_view content) {
    ASSERT_TRUE(write_file(folder / name, content));
  }
  std::string grep(const std::string& arguments) { return call(grep_tool, arguments); }
  std::string find(const std::string& arguments) { return call(find_tool, arguments); }
};

// Paths are relative to the root of the walk, as the tools print them.
struct Entry {
  std::string path;
  bool is_folder;
  bool last;  // nothing is left to look at behind it
};

// Goes breadth first: all entries of a folder come before those of its subfolders, each folder
// sorted by name. A folder "a" with "a/c" in it and a file "b" give a, b, a/c. The tools must keep
// this order whichever thread is done first. The root has to hold at least one entry, because
// back() is called at the end.
std::vector<Entry> walk(const std::string& root) {
  std::vector<Entry> found;
  std::deque<std::string> folders{""};
  while (!folders.empty()) {
    // A copy, since pop_front() destroys the original.
    const std::string folder = folders.front();
    folders.pop_front();
    auto entries = list_folder(join_path(root, folder)).value();
    std::ranges::sort(entries, {}, &FolderEntry::name);
    for (const auto& [name, kind] : entries) {
      found.push_back({join_path(folder, name), kind == FileKind::folder, false});
      if (kind == FileKind::folder) folders.push_back(found.back().path);
    }
  }
  found.back().last = true;
  return found;
}

// Cuts the output by bytes alone and adds the notes that the tools should give. With a limit of 7
// reached, the note is "7 matches limit reached. Use limit=14 for more, or refine pattern". If the
// bytes ran out as well, the second note follows behind ". ".
std::string with_notes(const std::string& lines, bool limit_reached, std::string_view what, uint64_t limit) {
  const TruncationResult kept = truncate_head(lines, {.lines = any_number_of_lines});
  std::string notes = limit_reached
                          ? fmt::format("{} {} limit reached. Use limit={} for more, or refine pattern",
                                        limit, what, limit * 2)
                          : "";
  if (kept.truncated) notes += (notes.empty() ? "" : ". ") + std::string("(50.0)KB limit reached");
  return kept.content + (notes.empty() ? "" : "\n\n[" + notes + "]");
}

// The expected answer of grep, for a text that is searched literally. The limit counts matching
// lines; lines of context don't count.
std::string plain_grep(const std::string& root, std::string_view text, uint64_t context, uint64_t limit) {
  std::vector<std::string> output;
  uint64_t count = 0;
  bool limit_reached = false;
  for (const Entry& entry : walk(root)) {
    // The limit counts as reached only when something is left to look at behind the last match, be
    // it a folder or a file without matches. A search whose last match is the very last line gets
    // no note.
    if (count == limit) limit_reached = true;
    if (limit_reached || entry.is_folder) continue;
    const std::string content = read_file(join_path(root, entry.path)).value();
    const auto lines = split(content, '\n');
    for (size_t i = 0; i < lines.size() && !limit_reached; ++i) {
      if (count == limit) limit_reached = true;
      if (limit_reached || lines[i].find(text) == std::string::npos) continue;
      ++count;
      for (size_t j = i - std::min<size_t>(i, context); j < std::min(lines.size(), i + context + 1); ++j)
        output.push_back(fmt::format("{0}{1}{2}{1} {3}", entry.path, i == j ? ':' : '-', j + 1, lines[j]));
    }
  }
  return output.empty() ? "No matches found"
                        : with_notes(join(output, "\n"), limit_reached, "matches", limit);
}

// The expected answer of find. At least one path has to match, because an empty output gets no
// text of its own here.
std::string plain_find(const std::string& root, std::string_view ending, uint64_t limit) {
  std::vector<std::string> output;
  bool limit_reached = false;
  for (const Entry& entry : walk(root)) {
    // Looked at before the entry itself, as in plain_grep(): any entry behind the last result is
    // enough for the note.
    if (output.size() == limit) limit_reached = true;
    if (!limit_reached && entry.path.ends_with(ending))
      output.push_back(entry.path + (entry.is_folder ? "/" : ""));
  }
  return with_notes(join(output, "\n"), limit_reached, "results", limit);
}

// Builds a random tree and runs both searches on it with many limits and contexts. Any difference
// in content, order or notes fails.
TEST_F(Search, FindsTheSameInTheSameOrderAsAPlainOne) {
  // The fixed seed gives the same numbers in each run, so that a failure can be repeated.
  std::mt19937 random(1);
  std::vector<std::string> folders{folder / "tree"};
  for (int i = 0; i < 600; ++i) {
    // Names of files end in "y" or "n" and those of folders in "d", so a file and a folder never
    // clash. A file drawn twice is simply written anew.
    const std::string path = fmt::format("{}/{:x}{}", folders[random() % folders.size()], random() % 4096,
                                         random() % 3 == 0 ? "y" : "n");
    if (random() % 6 == 0) {
      folders.push_back(path + "d");
      ASSERT_TRUE(create_folders(folders.back()));
      continue;
    }
    std::string text;
    // Some have more matches than are counted apart before their turn.
    for (size_t line = i % 200 == 0 ? 50'000 : random() % 30; line > 0; --line)
      text += random() % 4 == 0 ? "a needle\n" : "hay\n";
    std::ofstream(path) << text;
  }
  const std::string root = folders[0];
  // From a limit that the first match uses up to one that is larger than the number of all lines
  // in the tree.
  for (const uint64_t limit : {1, 7, 100, 5'000, 20'000, 1'000'000}) {
    for (const uint64_t context : {0, 2, 40'000}) {
      // The plain search stores each line of context for each match. The context of 40000
      // therefore runs only with the limits 1 and 7.
      if (context * limit > 1'000'000) continue;  // too much for the plain one
      // Doubled braces stand for single ones in the format. "n..dle" matches just what "needle"
      // does in these files, but as a pattern and not as a literal text.
      const std::string arguments = fmt::format(
          R"({{"pattern": "n..dle", "path": "tree", "limit": {}, "context": {}}})", limit, context);
      EXPECT_EQ(grep(arguments), plain_grep(root, "needle", context, limit)) << arguments;
    }
    const std::string arguments = fmt::format(R"({{"pattern": "*y", "path": "tree", "limit": {}}})", limit);
    EXPECT_EQ(find(arguments), plain_find(root, "y", limit)) << arguments;
  }
}

TEST_F(Search, GrepShowsMatchingLines) {
  // Three kinds of line end, "\r\n", "\r" and "\n", make five lines, of which the fourth is empty.
  write("a.txt", "one\r\ntwo\rthree\n\nfive");
  write("sub/b.md", "One two\n" + std::string(600, 'o') + "\n");
  // This file and .git/config hold "one" too, but must not turn up: the first isn't valid UTF-8,
  // the second lies in .git. The folder .github is searched like others.
  write("bytes", "one\xFF");
  write(".git/config", "one");
  write(".github/x", "a.b axb");
  write("ru.log", "\uFEFFскажи: привет, мир\nприветы");
  // Patterns see one line at a time: "two\\s+three" finds nothing across a line end, and "\\A" and
  // "\\z" stand for the ends of a line. When the path is a file, the answer gives its bare name.
  const std::pair<const char*, std::string> cases[] = {
      {R"({"pattern": "one"})", "a.txt:1: one"},
      {R"({"pattern": "^t.*[eo]$"})", "a.txt:2: two\na.txt:3: three"},
      {R"({"pattern": "two", "context": 1, "glob": "a*"})", "a.txt-1- one\na.txt:2: two\na.txt-3- three"},
      {R"({"pattern": "^$"})", "a.txt:4: \nsub/b.md:3: "},
      {R"({"pattern": "two\\s+three|e\\sf|\\w[^x]five"})", "No matches found"},
      {R"({"pattern": "\\Atwo\\z|(?-m)^five$|e\\C*x"})", "a.txt:2: two\na.txt:5: five"},
      {R"({"pattern": "ONE", "ignoreCase": true})", "a.txt:1: one\nsub/b.md:1: One two"},
      {R"({"pattern": "\\bпривет\\b"})", "ru.log:1: скажи: привет, мир"},
      {R"({"pattern": "^\\w+$", "glob": "ru*"})", "ru.log:2: приветы"},
      {R"({"pattern": "^скажи\\W", "glob": "./ru*"})", "ru.log:1: скажи: привет, мир"},
      {R"({"pattern": "е\\W", "glob": "ru*"})", "No matches found"},
      {R"({"pattern": "a.b", "literal": true})", ".github/x:1: a.b axb"},
      {R"({"pattern": "w[O]", "path": "sub/b.md", "ignoreCase": true})", "b.md:1: One two"},
      {R"({"pattern": "One", "glob": "sub/*.md"})", "sub/b.md:1: One two"},
      {R"({"pattern": "One", "glob": "*.txt", "path": "sub/b.md"})", "No matches found"},
      {R"({"pattern": "ooo"})", "sub/b.md:2: " + std::string(500, 'o') +
                                    "... [truncated]\n\n[Some lines truncated to 500 chars. Use read tool to "
                                    "see full lines]"},
      {R"({"pattern": "two", "limit": 0})",
       "a.txt:2: two\n\n[1 matches limit reached. Use limit=2 for more, or refine pattern]"},
      {R"({"pattern": "("})", "validation error: grep pattern invalid: missing ): ("},
      {R"({"pattern": "x", "glob": "["})",
       "validation error: grep glob invalid: unclosed character class; missing ']'"},
      {R"({"pattern": "x", "path": "none"})",
       "tool error: not_found: No such file or directory (path: " + folder / "none" + ")"},
  };
  for (const auto& [arguments, text] : cases) EXPECT_EQ(grep(arguments), text) << arguments;
}

// Line ends, characters and the context of matches fall on the ends of the pieces that are read.
TEST_F(Search, GrepReadsLargeFilesPieceByPiece) {
  for (size_t shift = 0; shift < 6; ++shift) {
    std::string text((256 << 10) - 10 + shift, 'x');
    text.replace(0, 4, "one\n");
    text += "\r\n\u20AC two\r\n\nlast";
    write("large", text);
    EXPECT_EQ(grep(R"({"pattern": "^\u20AC.two$|last", "path": "large"})"),
              "large:3: \u20AC two\nlarge:5: last");
    EXPECT_THAT(grep(R"({"pattern": "two", "path": "large", "context": 9})"),
                AllOf(HasSubstr("large-1- one\nlarge-2- xxx"), HasSubstr("\nlarge-4- \nlarge-5- last")));
    // One invalid byte at the very end takes the whole file out of the answer, even the match on
    // its first line.
    write("large", text + "\xFF");
    EXPECT_EQ(grep(R"({"pattern": "two|one", "path": "large"})"), "No matches found");
  }
}

TEST_F(Search, GrepFindsWhatStandsInEndlessLines) {
  const std::string gap(3 << 20, '.');
  write("dump", "one\n{" + gap + "two" + gap + gap + "three}\ntwo\nthree");
  const std::string line = "dump:2: {" + std::string(499, '.') + "... [truncated]\n";
  const std::string note = "\n\n[Some lines truncated to 500 chars. Use read tool to see full lines]";
  EXPECT_EQ(grep(R"({"pattern": "two"})"), line + "dump:3: two" + note);
  EXPECT_EQ(grep(R"({"pattern": "three"})"), line + "dump:4: three" + note);
  // Nothing in the long line matches, so there is no note about truncated lines either.
  EXPECT_EQ(grep(R"({"pattern": "one|four"})"), "dump:1: one");
  EXPECT_THAT(grep(R"({"pattern": "{.*two", "context": 1})"),
              AllOf(StartsWith("dump-1- one\n" + line + "dump-3- two\n\n["), HasSubstr("truncated")));
}

// Reading it all would take hours.
TEST_F(Search, GrepPassesOverHoles) {
  write("disk", "first word\nopen");
  std::filesystem::resize_file(folder / "disk", 1ull << 40);
  std::ofstream(folder / "disk", std::ios::app) << "ended\nlast word\n";
  EXPECT_EQ(grep(R"({"pattern":"word"})"), "disk:1: first word\ndisk:3: last word");
}

TEST_F(Search, FindTakesPatternsForNamesAndPaths) {
  // "b" and "B" are two folders, so the test needs a file system that tells upper from lower case.
  write("b/c.ts", "");
  write("B/x/c.ts", "");
  write("a.ts", "");
  write(".git/d.ts", "");
  // A name that isn't valid UTF-8 is still found, and is shown with U+FFFD.
  write("x\xFF.ts", "");
  // Results nearer to the root come first: b/c.ts stands before B/x/c.ts. Folders get a "/" at the
  // end, and what lies in .git is left out.
  const std::pair<const char*, std::string> cases[] = {
      {R"({"pattern": "*.ts"})", "a.ts\nx\uFFFD.ts\nb/c.ts\nB/x/c.ts"},
      {R"({"pattern": "x/c.ts"})", "B/x/c.ts"},
      {R"({"pattern": "./b/*.ts"})", "b/c.ts"},
      {R"({"pattern": "**/{a,c}.ts", "path": "b"})", "c.ts"},
      {R"({"pattern": "/a.ts"})", "No files found matching pattern"},
      {R"({"pattern": "x"})", "No files found matching pattern"},
      {R"({"pattern": "*x"})", "B/x/"},
      {R"({"pattern": "*", "path": "a.ts"})", "No files found matching pattern"},
      {R"({"pattern": "{a", "path": "b"})",
       "validation error: find pattern invalid: unclosed alternatives; missing '}'"},
      {R"({"pattern": "*", "path": "none"})", "tool error: Path not found: " + folder / "none"},
  };
  for (const auto& [arguments, text] : cases) EXPECT_EQ(find(arguments), text) << arguments;
}

TEST_F(Search, LsListsOneFolder) {
  ASSERT_TRUE(create_folders(folder / "empty"));
  write("b/x", "");
  write("B", "");
  write(".a", "");
  // A link to a folder is listed without the "/" and can't be listed itself.
  folder.link("b", "Link");
  const std::pair<const char*, std::string> cases[] = {
      {"{}", ".a\nB\nb/\nempty/\nLink"},
      {R"({"path": "empty"})", "(empty directory)"},
      {R"({"limit": 0})", ".a\n\n[1 entries limit reached. Use limit=2 for more]"},
      {R"({"path": "B"})", "tool error: Not a directory: " + folder / "B"},
      {R"({"path": "Link"})", "tool error: Not a directory: " + folder / "Link"},
      {R"({"path": "none"})", "tool error: Path not found: " + folder / "none"},
      {R"({"path": "/proc/.."})",
       "tool error: permission_denied: path is outside the allowed roots (path: /)"},
  };
  for (const auto& [arguments, text] : cases) EXPECT_EQ(call(ls_tool, arguments), text) << arguments;
  // The exception: when the session's own folder is a link, ls follows it and shows what is in
  // "b".
  context.env = std::make_shared<HarnessEnv>(folder / "Link", roots);
  EXPECT_EQ(call(ls_tool, "{}"), "x");
}

TEST_F(Search, GoesNowhereItShouldNot) {
  const TemporaryFolder outside;
  ASSERT_TRUE(write_file(outside / "secret", "word"));
  write("a/file", "word");
  // One link leads out of the allowed roots, the other back up to the folder above, where
  // following it would never end.
  folder.link(outside.path(), "a/out");
  folder.link("..", "a/circle");
  // Opening a pipe for reading waits for a writer, and here none ever comes. A search that opened
  // it would hang.
  ASSERT_EQ(::mkfifo((folder / "a/pipe").c_str(), 0600), 0);
  EXPECT_EQ(grep(R"({"pattern": "word"})"), "a/file:1: word");
  EXPECT_EQ(find(R"({"pattern": "*"})"), "a/\na/file\na/pipe");
  // A path that goes through the link is fine when named outright, since it resolves to a folder
  // within the roots.
  EXPECT_EQ(grep(R"({"pattern": "word", "path": "a/circle/a"})"), "file:1: word");
  EXPECT_EQ(grep(R"({"pattern": "word", "path": "a/pipe"})"),
            "tool error: Path is neither a file nor a directory: " + folder / "a/pipe");
  EXPECT_THAT(grep(R"({"pattern": "word", "path": "a/out/secret"})"), HasSubstr("outside the allowed roots"));

  // A folder that becomes a link while we search.
  const FolderTree tree = context.env->open_tree("a", CancelToken::none()).value();
  EXPECT_FALSE(tree.list("out"));
  EXPECT_FALSE(tree.open_file("out/secret"));
  EXPECT_FALSE(tree.open_file("../a/file"));
  // Shows that the tree works, and that the refusals above don't come from a broken one.
  EXPECT_TRUE(tree.open_file("file"));
}

TEST_F(Search, WhatWasStoppedIsNoAnswer) {
  for (int i = 0; i < 300; ++i) std::ofstream(folder / fmt::format("file{}", i)) << "word\n";
  // The complete answer: 300 matches, well under the limit of 1000.
  const std::string all = grep(R"({"pattern": "word", "limit": 1000})");
  // Yields 0 to 380 times before it cancels, to hit the search at different moments. Either
  // outcome is right, the complete answer or the abort, but never a part of the matches.
  for (int i = 0; i < 20; ++i) {
    const CancelToken cancel;
    // Declared behind the token and so destroyed before it, because the task refers to the token.
    TaskGroup stopper;
    (void)stopper.start("stopper", [&] {
      for (int turn = 0; turn < i * 20; ++turn) std::this_thread::yield();
      cancel.cancel();
    });
    const std::string answer = call(grep_tool, R"({"pattern": "word", "limit": 1000})", cancel);
    if (answer != all) {
      EXPECT_THAT(answer, HasSubstr("operation aborted"));
    }
  }
  // Cancelled before the start, so here only the abort will do.
  CancelToken cancelled;
  cancelled.cancel();
  EXPECT_THAT(call(find_tool, R"({"pattern": "*"})", cancelled), HasSubstr("operation aborted"));
}

}  // namespace
}  // namespace corvid
