/*
 * Writes small session files into a temporary folder and checks what is made of them: pages, the
 * folded tree, circles of parents, a damaged entry, and files that grow or are replaced. Some
 * tests read through SessionView directly, the others through RecentViews, which has to notice by
 * itself that a file has changed. Pages are mostly compared by their entry ids joined with spaces,
 * oldest first.
 */
#include "core/sessions/recent_views.h"

#include <gtest/gtest.h>

#include "base/task.h"
#include "base/text.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

class SessionViewTest : public testing::Test {
 protected:
  std::string write(std::string_view lines) const {
    return create_session_file(folder.path(), {.cwd = "/work", .lines = lines}).value();
  }
  // The arguments go into the line unescaped, so a quote in them would break it, and a raw byte
  // stays as it is. An empty parent is written as null.
  static std::string say(std::string_view id, std::string_view parent, std::string_view role,
                         std::string_view text) {
    return fmt::format(
               R"({{"type":"message","id":"{}","parentId":{},"message":{{"role":"{}","content":"{}"}}}})", id,
               parent.empty() ? "null" : fmt::format("\"{}\"", parent), role, text) +
           "\n";
  }
  static std::string ids(const ContextPage& page) { return join(page.entry_ids, " "); }

  const TemporaryFolder folder;
};

TEST_F(SessionViewTest, ShowsABranchPageByPage) {
  // Both x and c follow b. The entry after c holds a byte that isn't UTF-8, so it is left out and
  // t moves up to c.
  const auto view = SessionView::read(
      write(say("a", "", "user", "one") + say("b", "a", "assistant", "two") + say("x", "b", "user", "left") +
            say("c", "b", "user", "three") + say("damaged", "c", "user", "\xff") +
            R"({"type":"thinking_level_change","id":"t","parentId":"damaged","thinkingLevel":"high"})"
            "\n" +
            say("d", "t", "assistant", "four") +
            R"({"type":"of another program"})"
            "\n"));
  ASSERT_TRUE(view);
  // The last line names neither itself nor a parent, so d is the leaf. d and c make the two turns;
  // t between them counts for none.
  const auto newest = view->context_page({.turns = 2}).value();
  EXPECT_EQ(ids(newest), "c d");
  EXPECT_EQ(newest.oldest_entry_id, "c");
  // Of b and a above the page, only the user's a counts.
  EXPECT_EQ(newest.turns_before, 1);
  EXPECT_EQ(newest.at_leaf.thinking_level, "high");
  EXPECT_EQ(write_json(newest.messages[1]),
            R"({"role":"assistant","content":[{"type":"text","text":"four"}]})");
  EXPECT_EQ(view->entry("t").value()->at("parentId"), "c");

  const auto older = view->context_page({.before = "c"}).value();
  EXPECT_EQ(ids(older), "a b");
  EXPECT_FALSE(older.has_more);
  EXPECT_EQ(ids(view->context_page({.leaf_id = "x"}).value()), "a b x");
  EXPECT_EQ(ids(view->context_page({.before = "a"}).value()), "");

  // From d the walk goes to b, a and c, whose parent b is already on the page, so it ends there.
  const auto circle =
      SessionView::read(write(say("a", "c", "user", "one") + say("b", "a", "user", "two") +
                              say("c", "b", "user", "three") + say("d", "b", "user", "four")));
  EXPECT_EQ(ids(circle->context_page({}).value()), "c a b d");
}

TEST_F(SessionViewTest, TellsTheToolsThatWereChosenFirst) {
  // Left open: each use adds the list and the two closing braces. The lines have no id, so the
  // choice can't depend on one.
  const std::string choice = R"({"type":"custom","customType":"corvid:tool-selection","data":{"tools":)";
  const auto view = SessionView::read(write(choice + "[\"read\"]}}\n" + choice + "[\"bash\"]}}\n"));
  EXPECT_EQ(write_json(view->tool_selection().value()), R"(["read"])");
}

TEST_F(SessionViewTest, FoldsTheTree) {
  const auto view = SessionView::read(
      write(say("a", "", "user", "Hello") + say("b", "a", "assistant", "") + say("c", "b", "user", "left") +
            say("d", "b", "user", "right") + say("e", "d", "assistant", "yes") +
            say("p", "q", "user", "circle") + say("q", "p", "user", "circle") +
            R"({"type":"model_change","id":"m","parentId":null})"
            "\n" +
            say("n", "m", "user", "begun") + say("o", "n", "assistant", "so")));
  ASSERT_TRUE(view);
  const auto tree = parse_json(view->tree_json().value());
  ASSERT_TRUE(tree);
  // These are a, m and one entry of the circle of p and q, which no other root reaches.
  EXPECT_EQ(tree->as_array().size(), 3);
  EXPECT_EQ(tree->at(1).at("branchPreview").at("text"), "begun") << "What says nothing borrows words";
  const Json& root = tree->at(0);
  EXPECT_EQ(root.at("entry").at("id"), "a");
  EXPECT_EQ(write_json(root.at("branchPreview")), R"({"role":"user","text":"Hello"})");
  const Json& fork = root.at("children").at(0);
  EXPECT_EQ(fork.at("children").as_array().size(), 2);
  EXPECT_EQ(fork.at("branchPreview").at("text"), "[assistant]");
  // d has a single child and is folded into e, but the preview stays that of d.
  const Json& right = fork.at("children").at(1);
  EXPECT_EQ(right.at("entry").at("id"), "e");
  EXPECT_EQ(write_json(right.at("compressedEntryIds")), R"(["d"])");
  EXPECT_EQ(right.at("branchPreview").at("text"), "right") << "A branch is known by how it begins";
}

TEST_F(SessionViewTest, BearsLongChainsAndManyBranches) {
  std::string lines;
  for (int i = 0; i < 20'000; i++) {
    lines += say(fmt::format("m{}", i), i ? fmt::format("m{}", i - 1) : "", "user", "x");
    lines += say(fmt::format("n{}", i), fmt::format("m{}", i), "user", "side");
  }
  const auto view = SessionView::read(write(lines));
  ASSERT_TRUE(view);
  EXPECT_TRUE(view->tree_json());
  // The branch is the last n and the 20,000 m above it, all from the user, less the 50 on the
  // page.
  EXPECT_EQ(view->context_page({}).value().turns_before, 20'001 - 50);
}

TEST_F(SessionViewTest, IsReadOnWhenTheFileGrows) {
  RecentViews views;
  const std::string path = write(say("a", "", "user", "one") + say("b", "late", "assistant", "two"));
  const auto shown = [&] { return ids(views.look_at(path).value()->context_page({}).value()); };
  EXPECT_EQ(shown(), "b");
  ASSERT_TRUE(append_session_lines(path, say("late", "a", "user", "between")));
  // This look takes late in by itself, before c is there, so b has to find its parent in an update
  // of its own.
  EXPECT_EQ(views.look_at(path).value()->stats().total_messages, 3);
  ASSERT_TRUE(append_session_lines(path, say("c", "b", "user", "three")));
  EXPECT_EQ(shown(), "a late b c") << "An entry was missing when what follows it was read";

  // Half a line of another program, and then the whole.
  const std::string line = say("d", "c", "user", "four"), before = read_file(path).value();
  // The half has no line break; a look at it mustn't keep the entry from being read whole
  // afterwards.
  for (const std::string& text : {before + line.substr(0, 30), before + line}) {
    ASSERT_TRUE(write_file(path, text));
    shown();
  }
  EXPECT_EQ(shown(), "a late b c d");

  // The first line stays the same, so it alone doesn't show that the file is another.
  ASSERT_TRUE(write_file(path, before.substr(0, before.find('\n') + 1) + say("x", "", "user", "other")));
  EXPECT_EQ(shown(), "x") << "It isn't the same file any more";
  ASSERT_TRUE(remove_file(path));
  EXPECT_FALSE(views.look_at(path));
}

TEST_F(SessionViewTest, CanBeReadWhileOthersLook) {
  RecentViews views;
  const std::string one = write(say("0", "", "user", "x")), other = write(say("0", "", "user", "x"));
  TaskGroup readers;
  for (int i = 0; i < 4; i++)
    (void)readers.start("reader", [&, i] {
      for (int n = 0; n < 50; n++) {
        const auto view = views.look_at(i % 2 ? one : other).value();
        // A view in hand has to stay as it is while the file grows and others look, so the count
        // is compared again after the tree was written.
        const size_t count = view->entry_count();
        ASSERT_EQ(view->stats().total_messages, count);
        ASSERT_TRUE(view->tree_json());
        ASSERT_EQ(view->entry_count(), count);
      }
    });
  for (int n = 1; n < 50; n++) {
    const std::string line = say(std::to_string(n), std::to_string(n - 1), "user", "x");
    ASSERT_TRUE(append_session_lines(one, line));
    ASSERT_TRUE(append_session_lines(other, line));
  }
  readers.wait();
  // The line written at first and the 49 appended ones.
  EXPECT_EQ(views.look_at(one).value()->entry_count(), 50);
}

}  // namespace
}  // namespace corvid
