/*
 * Tests sessions against real files in a temporary folder. They are written through a storage,
 * then opened again and compared by branch, context, name and label. Further tests break the
 * writing off, by a limit on the file's size or by killing the writing process, or put lines into
 * the file that other programs might leave.
 */
#include "harness/session/durable_store.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include "harness/session/file.h"
#include "harness/session/messages.h"
#include "os/full_disk.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

using testing::ElementsAre;

ProvisionedEntry said(std::string id, AgentMessage message) {
  return {std::move(id), MessageEntry{std::make_shared<const AgentMessage>(std::move(message))}};
}
// The text equals the id, which is passed on as a copy because both need it.
ProvisionedEntry said(std::string id) {
  return said(id, UserMessage{SharedText(id)});
}

// A session with those lines behind its header.
std::string new_session(const TemporaryFolder& folder, std::string_view lines = {}) {
  // The lines go in as given, so they must bring their own line feeds. The directory "/w" leads to
  // the folder "--w--", which OpensWhatOtherProgramsLeave removes between its cases.
  return create_session_file(folder.path(), {.cwd = "/w", .id = "source", .lines = lines}).value();
}

SessionHandle open_session(const TemporaryFolder& folder, const std::string& id = "source") {
  return open_durable_session_store(folder.path(), id).value();
}

std::vector<std::string> branch_ids(const SessionStorage& session) {
  std::vector<std::string> ids;
  // From the root to the leaf; entries on abandoned branches don't appear.
  const auto branch = session.list_branch_entries({.forward = true}).value();
  for (const auto& entry : branch) ids.push_back(entry->id);
  return ids;
}

// All that a model is told.
std::string context_of(const SessionStorage& session) {
  const SessionContext context = session.branch_context().value();
  std::string text =
      fmt::format("{} {} {}\n", context.thinking_level, context.model.value_or(ContextModel()).model_id,
                  context.active_tool_names.value_or(std::vector<std::string>()).size());
  for (const auto& message : repair_orphaned_tool_calls(context.messages))
    text += write_json(to_json(*message)) + "\n";
  return text;
}

TEST(DurableStore, AConversationIsTheSameAfterItWasClosed) {
  const TemporaryFolder folder;
  // Another program began it.
  const std::string path = new_session(
      folder,
      R"({"type":"message","id":"1","parentId":null,"timestamp":"2025-01-01T00:00:00Z","message":{"role":"user","content":"begin","timestamp":1}})"
      "\n"
      R"({"type":"hologram","id":"2","parentId":"1","timestamp":3,"depth":{"b":1,"a":[1.0,2]}})"
      "\n"
      R"({"type":"custom_message","id":"3","parentId":"2","timestamp":"2025-01-01T00:00:01Z","customType":"custom","content":"aside"})"
      "\n");
  // Kept for the last check, that later writing has left the other program's bytes alone.
  const std::string before = read_file(path).value();
  auto session = open_session(folder);
  EXPECT_EQ(session->session_id(), "source");
  ASSERT_TRUE(session->append_entry({"4", ThinkingLevelEntry{"high"}}));
  ASSERT_TRUE(session->append_entry({"5", ActiveToolsEntry{{"read"}}}));
  AssistantMessage reply{.provider = "p", .model = "m", .stop_reason = StopReason::tool_use, .timestamp = 2};
  reply.content = {ThinkingContent{"hm", "signed"}, ToolCall{"call", "read", Json{{"path", "x"}}}};
  // Gives 0.30000000000000004, which needs 17 digits. A shorter form would read back as another
  // number.
  reply.usage.cost.total = 0.1 + 0.2;
  ASSERT_TRUE(session->append_entry(said("6", reply)));
  // Starts a side branch: the leaf then goes back to "6", so "7" follows "6" and "left" is no
  // longer on the branch. The file must bring back both this shape and the entry left aside.
  ASSERT_TRUE(session->append_entry(said("left", UserMessage{"left behind"})));
  ASSERT_TRUE(session->set_lane_leaf("main", "6"));
  // The text has a control character, a byte that can't occur in UTF-8, and a line feed. The entry
  // must still fit in one line of the file.
  ASSERT_TRUE(session->append_entry(said(
      "7", ToolResultMessage{
               "call", "read", {TextContent{"\x01\xFF\n"}, ImageContent{"aGk=", "image/png"}}, Json(1)})));
  ASSERT_TRUE(session->append_entry({"8", BranchSummaryEntry{.from_id = "left", .summary = "went astray"}}));
  // Edits an entry that the other program wrote. The raw object has no id or parent; it gets them
  // when it is written.
  ASSERT_TRUE(session->append_entry(
      {"9", RawEntry{Json{
                {"type", "context_edit"}, {"targetId", "1"}, {"replacement", {{"content", "start"}}}}}}));
  ASSERT_TRUE(
      session->append_entry(said("10", build_custom_message("tip", "told", true, Json{{"a", 1}}, 5))));
  // The blanks at the ends don't survive: the opened session is called "Plan".
  ASSERT_TRUE(session->set_session_name(" Plan "));
  ASSERT_TRUE(session->set_entry_label("1", "here"));

  // Compares a freshly opened storage with the one that did the writing. Counting the entries as
  // well covers "left", which the branch doesn't show.
  const auto expect_same_after_opening = [&] {
    const auto opened = open_session(folder);
    EXPECT_EQ(context_of(*opened), context_of(*session));
    EXPECT_EQ(branch_ids(*opened), branch_ids(*session));
    EXPECT_EQ(opened->list_entries().value().size(), session->list_entries().value().size());
    EXPECT_EQ(opened->session_name(), "Plan");
    EXPECT_EQ(opened->entry_label("1"), "here");
    return opened;
  };
  // From here on the opened storage does the writing, so what follows is appended by one that
  // knows the earlier entries from the file alone.
  session = expect_same_after_opening();
  ASSERT_TRUE(
      session->append_entry({"11", CompactionEntry{.summary = "all of it", .first_kept_entry_id = "8"}}));
  ASSERT_TRUE(session->append_entry(said("12")));
  expect_same_after_opening();
  // Old lines are neither reordered nor reformatted, not even numbers like 1.0.
  EXPECT_TRUE(read_file(path).value().starts_with(before));
}

TEST(DurableStore, NamesAndLabelsAreLinesOfTheFile) {
  const TemporaryFolder folder;
  const std::string path = new_session(folder);
  const auto session = open_session(folder);
  ASSERT_TRUE(session->set_session_name("Plan"));
  // The name is an entry of its own and has become the leaf, so its id can be labelled.
  const std::string name_id = session->lane_leaf().value().value();
  // An empty label is written as null.
  ASSERT_TRUE(session->set_entry_label(name_id, {}));
  const std::string text = read_file(path).value();
  // Cuts off the header line. The expression must match the whole rest, so it also proves that
  // there are exactly two lines.
  EXPECT_THAT(text.substr(text.find('\n') + 1),
              testing::MatchesRegex(
                  R"(\{"type":"session_info","id":"[^"]*","name":"Plan","parentId":null,"timestamp":"[^"]*"\}
\{"type":"label","id":"[^"]*","label":null,"parentId":"[^"]*","timestamp":"[^"]*","targetId":"[^"]*"\}
)"));
}

TEST(DurableStore, AFullDiskCostsOnlyWhatItRefuses) {
  const TemporaryFolder folder;
  const std::string path = new_session(folder);
  const auto session = open_session(folder);
  const auto size = [&] { return file_info(path).value().size; };
  // Comes first so that "a" has a parent, as "b" will. A root's null takes four characters, but
  // "0" with its quotes three, and the measured length wouldn't fit the line of "b".
  ASSERT_TRUE(session->append_entry(said("0")));
  const uint64_t before = size();
  ASSERT_TRUE(session->append_entry(said("a")));
  const uint64_t line = size() - before;
  // Every place where the write may end, the one before the line feed included
  for (uint64_t room = 0; room < line; ++room) {
    // The limit starts from the present size in each round and ends with the loop's body. At most
    // it is one byte short of the line.
    const FullDisk disk(size() + room);
    const auto result = session->append_entry(said("b"));
    ASSERT_FALSE(result);
    EXPECT_EQ(result.error().message, "File too large");
  }
  {
    const FullDisk disk(size());
    EXPECT_FALSE(session->set_session_name("Plan"));
  }
  // A refused name doesn't show in memory either.
  EXPECT_EQ(session->session_name(), std::nullopt);
  // "0" and "a" took 1 and 2, so the refused attempts used up no number, and the id "b" is still
  // free.
  EXPECT_EQ(session->append_entry(said("b")).value()->seq, 3u);
  EXPECT_THAT(branch_ids(*open_session(folder)), ElementsAre("0", "a", "b"));
}

TEST(DurableStore, WhatWasAnsweredIsInTheFileOfAKilledProgram) {
  const TemporaryFolder folder;
  new_session(folder);
  uint64_t answered = 0;
  // The rounds share one file, so the numbers go on rising, and each child first opens what the
  // killed one before it left.
  for (int round = 0; round < 20; ++round) {
    int pipe[2];
    ASSERT_EQ(::pipe(pipe), 0);
    // The child appends entries without end and reports the number of each one after append_entry
    // has returned. The parent waits for 1 report in round 0, 8 in round 1 and 134 in round 19,
    // then kills it.
    const pid_t writer = ::fork();
    if (writer == 0) {
      ::prctl(PR_SET_PDEATHSIG, SIGKILL);
      const auto session = open_session(folder);
      while (const auto entry = session->append_entry(said(session->next_id())))
        if (::write(pipe[1], &(*entry)->seq, sizeof(uint64_t)) < 0) break;
      ::_exit(1);
    }
    ::close(pipe[1]);
    // As many answers as it takes to stop at another place each time
    for (int i = 0; i <= round * 7; ++i) ASSERT_EQ(::read(pipe[0], &answered, sizeof answered), 8);
    ::kill(writer, SIGKILL);
    ::waitpid(writer, nullptr, 0);
    // Reports may still wait in the pipe and count as answered. The loop ends because the parent
    // closed its own writing end above and the child's died with it; with one still open, read
    // would block.
    while (::read(pipe[0], &answered, sizeof answered) == sizeof answered) {
    }
    ::close(pipe[0]);
    // Nothing reported may be missing. One entry more is possible, when the child died between the
    // append and its report.
    const auto entries = branch_ids(*open_session(folder));
    EXPECT_GE(entries.size(), answered);
    EXPECT_LE(entries.size(), answered + 1);
  }
}

TEST(DurableStore, KeepsWhatAModelNestsAsDeepAsItMay) {
  const TemporaryFolder folder;
  new_session(folder);
  const auto session = open_session(folder);
  // In the file these 128 arrays stand within the objects of the call, the message and the entry,
  // so the line is nested deeper still. Entry "b" shows that the conversation goes on behind it.
  const Json deep = parse_json(std::string(128, '[') + std::string(128, ']')).value();
  ASSERT_TRUE(session->append_entry(said("a", AssistantMessage{.content = {ToolCall{.arguments = deep}}})));
  ASSERT_TRUE(session->append_entry(said("b")));
  EXPECT_THAT(branch_ids(*open_session(folder)), ElementsAre("a", "b"));
}

TEST(DurableStore, OpensWhatOtherProgramsLeave) {
  const TemporaryFolder folder;
  // Begins with a new file for each case and returns the branch after one more entry. If the
  // session doesn't open, the error message takes the place of the ids, so the comparison shows
  // it.
  const auto ids_after = [&](std::string_view lines) -> std::vector<std::string> {
    (void)remove_tree(folder / "--w--");
    new_session(folder, lines);
    const auto session = open_durable_session_store(folder.path(), "source");
    if (!session) return {session.error().message};
    EXPECT_TRUE((*session)->append_entry(said("new")));
    return branch_ids(**session);
  };
  EXPECT_THAT(ids_after(""), ElementsAre("new"));
  // Two entries that name each other as parent must not lead in circles. "a" is accepted though
  // its parent is still unknown at that point.
  EXPECT_THAT(ids_after(R"({"type":"x","id":"a","parentId":"b"})"
                        "\n"
                        R"({"type":"x","id":"b","parentId":"a"})"
                        "\nnonsense\n"),
              ElementsAre("a", "b", "new"));
  // Each line after the first is odd in its own way.
  EXPECT_THAT(ids_after(R"({"type":"x","id":"a"})"
                        "\n"
                        R"({"type":"compaction","id":"b","parentId":"a"})"
                        "\n"
                        R"({"id":"c","parentId":"b"})"
                        "\n"
                        R"({"type":"x","id":"a","parentId":"c"})"
                        "\n"
                        R"({"type":"message","parentId":"c","message":{"role":"user","content":"x"}})"
                        "\n[]\n"),
              ElementsAre("a", "b", "c", "new"));
  // An id without a file is told apart from other failures by its kind.
  EXPECT_EQ(open_durable_session_store(folder.path(), "abc").error(),
            (Error{"Session abc not found", ErrorKind::not_found}));
}

TEST(DurableStore, TellsWhetherOthersHaveWrittenEntries) {
  const TemporaryFolder folder;
  const std::string path = new_session(folder, "{\"type\":\"x\",\"id\":\"a\"}\n");
  SessionBookmark read_to;
  // The path of the file serves as the session's id here.
  const auto session = open_durable_session_store(folder.path(), path, &read_to).value();
  // A further header is no entry.
  ASSERT_TRUE(append_session_lines(path, "{\"type\":\"session\",\"id\":\"source\"}\n"));
  EXPECT_FALSE(has_foreign_entries(*session, path, read_to));
  ASSERT_TRUE(append_session_lines(path, "{\"type\":\"x\",\"id\":\"b\"}\n"));
  EXPECT_TRUE(has_foreign_entries(*session, path, read_to));
}

}  // namespace
}  // namespace corvid
