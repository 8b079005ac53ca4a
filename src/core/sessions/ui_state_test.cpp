/*
 * Tests SessionUiStore against real files in temporary folders. The tests follow one document
 * through a row of actions, let two stores write to the same one at once, and check which
 * unreadable documents are moved away and which stay. Revisions serve as a count of the saved
 * changes.
 */
#include "core/sessions/ui_state.h"

#include <gtest/gtest.h>

#include "base/task.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

TEST(SessionUiStoreTest, KeepsTheUsersArrangement) {
  const TemporaryFolder folder;
  const AgentPaths paths = resolve_agent_paths(folder / "agent", {}).value();
  SessionUiStore store(paths);
  const auto apply = [&](std::string_view action) { return store.apply(parse_json(action).value()); };

  // Of the four ids just "a" is taken: one has a slash, one is empty and one is a number.
  const auto pinned = apply(R"({"action":"set","ids":["a","b/c","",5],"pinned":true})");
  ASSERT_TRUE(pinned) << pinned.error().message;
  EXPECT_EQ(pinned->revision, 1);
  EXPECT_EQ(pinned->sessions.size(), 1);
  // Without a pinned or archived time the session's entry goes altogether.
  EXPECT_TRUE(apply(R"({"action":"set","ids":["a"],"pinned":false})")->sessions.empty());

  using Order = std::vector<std::string>;
  EXPECT_EQ(apply(R"({"action":"add-projects","keys":["a","b","a","__proto__","c"]})")->project_order,
            (Order{"a", "b", "c"}));
  // Each move starts from the order that the one before it saved.
  const auto move = [&](std::string_view anchor, std::string_view position) {
    return apply(
               fmt::format(R"({{"action":"move-project","projectKey":"c","anchorKey":"{}","position":"{}"}})",
                           anchor, position))
        ->project_order;
  };
  EXPECT_EQ(move("a", "after"), (Order{"a", "c", "b"}));
  EXPECT_EQ(move("a", "before"), (Order{"c", "a", "b"}));
  // An unknown anchor sends the key to the end, whatever the position.
  EXPECT_EQ(move("none", "before"), (Order{"a", "b", "c"}));
  EXPECT_EQ(apply(R"({"action":"Set"})").error().message, "unknown action: Set");
  // Two `set` actions, one `add-projects` and three moves make 6. The unknown action failed before
  // anything was read or written.
  EXPECT_EQ(store.load().revision, 6);
}

TEST(SessionUiStoreTest, LosesNothingToOtherPrograms) {
  const TemporaryFolder folder;
  const AgentPaths paths = resolve_agent_paths(folder / "agent", {}).value();
  TaskGroup programs;
  for (const char* name : {"a", "b"})
    (void)programs.start("program", [&, name] {
      // Each task has a store and thus a mutex of its own, so the file lock alone keeps their
      // changes apart. A lost one would leave fewer than 2 × 30 sessions.
      SessionUiStore store(paths);
      for (int i = 0; i < 30; ++i)
        EXPECT_TRUE(store.apply({{"action", "set"}, {"ids", {name + std::to_string(i)}}, {"pinned", true}}));
    });
  programs.wait();
  EXPECT_EQ(SessionUiStore(paths).load().sessions.size(), 60);
}

TEST(SessionUiStoreTest, SetsOnlyDamagedDocumentsAside) {
  const TemporaryFolder folder;
  const AgentPaths paths = resolve_agent_paths(folder / "agent", {}).value();
  SessionUiStore store(paths);
  const Json action = {{"action", "rename-project"}, {"projectKey", "k"}, {"name", " Name "}};
  const std::string path = session_state_json_path(paths);

  // The document is readable but untidy: the empty and the repeated key go, while the unknown
  // member `later` must survive the saving.
  ASSERT_TRUE(write_file(path, R"({"version":1,"revision":7,"later":{"x":1},"projectOrder":["","x","x"]})"));
  EXPECT_EQ(store.apply(action)->project_order, std::vector<std::string>{"x"});
  EXPECT_NE(read_file(path)->find("\"later\": {\n    \"x\": 1"), std::string::npos);

  for (const char* unreadable : {"{", R"({"version":2,"revision":7})"}) {
    // Counted while the document exists, so that the one moved aside is the single file added.
    const size_t files = list_folder(paths.agent_dir)->size();
    ASSERT_TRUE(write_file(path, unreadable));
    EXPECT_EQ(store.load().revision, 0);
    // Revision 1 and not 8 shows that nothing was taken over from the damaged document.
    EXPECT_EQ(store.apply(action)->revision, 1);
    EXPECT_EQ(list_folder(paths.agent_dir)->size(), files + 1);
  }

  // A folder can't be read, but isn't damaged.
  ASSERT_TRUE(remove_file(path));
  ASSERT_TRUE(create_folder(path));
  // The read fails with a kind other than `invalid`, so apply returns the error before it renames
  // or writes anything.
  EXPECT_FALSE(store.apply(action));
  EXPECT_TRUE(is_folder(path));
}

}  // namespace
}  // namespace corvid
