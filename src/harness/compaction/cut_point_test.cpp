#include "harness/compaction/cut_point.h"

#include <gmock/gmock.h>

#include "agent/conversation_fixture.h"
#include "harness/session/messages.h"

namespace corvid {
namespace {

using testing::ElementsAre;

MessageEntry said(std::string_view text) {
  return {user(text)};
}
MessageEntry answered(AssistantMessage reply) {
  return {std::make_shared<const AgentMessage>(std::move(reply))};
}
MessageEntry result(std::string_view id) {
  return {std::make_shared<const AgentMessage>(
      ToolResultMessage{.tool_call_id = std::string(id), .content = {TextContent{.text = id}}})};
}

std::vector<SharedEntry> path_of(const std::vector<EntryContent>& contents) {
  std::vector<SharedEntry> path;
  for (const EntryContent& content : contents)
    path.push_back(std::make_shared<const SessionEntry>(SessionEntry{std::to_string(path.size()), content}));
  return path;
}

// Each of these texts weighs one token, a tool call two.
TEST(CutPoint, KeepsWholeTurnsWhereItCan) {
  const MessageEntry a = said("a"), b = answered(say("b")), c = said("c"), d = answered(say("d"));
  const MessageEntry call = answered(call_tool("1"));
  const CompactionEntry earlier{.summary = "before", .first_kept_entry_id = "2"};
  struct Case {
    const char* description;
    std::vector<EntryContent> path;
    int64_t keep;
    const char* summarized;  // "history|first part of a turn|first kept entry"
    bool again = false;
  };
  for (const Case& test : std::vector<Case>{
           {"between turns", {a, b, c, d}, 2, "a b||2"},
           {"inside a turn", {a, b, c, d}, 1, "a b|c|3"},
           {"all of it is recent", {a, b, c, d}, 100, "nothing"},
           {"results stay with their call", {a, b, c, call, result("1"), d}, 2, "a b|c !1 =1|5"},
           {"also long ones at the end", {a, b, c, call, result("1")}, 1, "a b|c|3"},
           {"settings stay with what follows", {a, b, ThinkingLevelEntry{"low"}, c, d}, 2, "a b||2"},
           {"what the last compaction kept", {a, b, c, d, earlier, a, b}, 2, "c d||5"},
           {"but not once more", {a, b, c, d, ThinkingLevelEntry{"low"}, earlier, a, b}, 3, "c d||6"},
           {"unless it has to", {a, b, c, d, earlier, a, b}, 3, "|c|3", /*again=*/true},
           {"nothing new", {a, b, c, d, earlier}, 1, "nothing"},
       }) {
    SCOPED_TRACE(test.description);
    const auto prepared = prepare_compaction(
        path_of(test.path), {.keep_recent_tokens = test.keep, .keep_recent_again = test.again});
    EXPECT_EQ(prepared ? fmt::format("{}|{}|{}", in_short(prepared->messages_to_summarize),
                                     in_short(prepared->turn_prefix_messages), prepared->first_kept_entry_id)
                       : "nothing",
              test.summarized);
  }
}

TEST(CutPoint, RemembersFilesFromCompactionToCompaction) {
  const auto call = [](const char* tool, const Json& path) {
    JsonObject arguments;
    arguments["path"] = path;
    return answered({.content = {ToolCall{.name = tool, .arguments = Json(arguments)}}});
  };
  const CompactionEntry earlier{.summary = "before",
                                .details = *parse_json(R"({"readFiles":["r"],"modifiedFiles":["m",1]})")};
  const auto prepared =
      prepare_compaction(path_of({earlier, said("a"), call("read", "new"), call("edit", "e"),
                                  call("write", 5), call("grep", "g"), said("b")}),
                         {.keep_recent_tokens = 1});
  ASSERT_TRUE(prepared);
  EXPECT_EQ(prepared->previous_summary, SharedText("before"));
  EXPECT_THAT(prepared->file_operations.read, ElementsAre("new", "r"));
  EXPECT_THAT(prepared->file_operations.modified, ElementsAre("e", "m"));
}

TEST(CutPoint, CountsFromTheNewestReplyThatSaysWhatItUsed) {
  const auto reply = [](int64_t tokens, StopReason stop_reason = StopReason::stop) {
    AssistantMessage message = say("12345", stop_reason);
    message.usage.total_tokens = tokens;
    message.timestamp = 10;
    return std::make_shared<const AgentMessage>(std::move(message));
  };
  const auto tokens = [](const std::vector<SharedMessage>& messages) {
    return find_last_assistant_usage(messages).tokens;
  };
  EXPECT_EQ(tokens({}), 0);
  EXPECT_EQ(tokens({user("a"), reply(1000), user("b"), reply(5000, StopReason::error)}), 1003);
  EXPECT_EQ(tokens({user("a"), reply(0)}), 3);
  // A kept reply still tells what the conversation weighed before it was compacted.
  const auto summary = [](int64_t timestamp) {
    return std::make_shared<const AgentMessage>(build_compaction_summary_message({"1234", 0}, timestamp));
  };
  EXPECT_EQ(tokens({summary(20), reply(1000)}), 3);
  EXPECT_EQ(tokens({summary(5), reply(1000)}), 1000);
}

}  // namespace
}  // namespace corvid
