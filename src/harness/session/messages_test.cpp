/*
 * Checks `repair_orphaned_tool_calls` in two ways: where it puts calls and their results, and what
 * text it makes of custom messages. For the first, a conversation is a string of short words,
 * which `read_message` turns into messages and `show_message` turns back, so that a case is a pair
 * of strings. What the repair has made up or converted is told from what was given by a timestamp
 * of 7 and by the kind of a user's content.
 */
#include "harness/session/messages.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace corvid {
namespace {

SharedMessage share(AgentMessage message) {
  return std::make_shared<const AgentMessage>(std::move(message));
}

// "u" a user, "n" a notice, "a:x,y" a reply with those calls, "r:x" the result of a call. What was
// made up reads "!x".
SharedMessage read_message(const std::string& text) {
  // What follows the colon: "x,y" for "a:x,y". For a bare "a" it is empty, which gives a reply
  // without calls.
  const std::string rest = text.size() > 2 ? text.substr(2) : "";
  if (text == "u") return share(UserMessage{"u"});
  if (text == "n") return share(build_custom_message("notice", "n", true, {}, 0));
  if (text[0] == 'r') return share(ToolResultMessage{.tool_call_id = rest});
  // Made-up results are expected to take over this 7, while those read from "r:x" have no
  // timestamp set.
  AssistantMessage reply{.timestamp = 7};
  // Ids are one character long, so steps of two pass over the commas: "x,y" gives x at 0 and y at
  // 2.
  for (size_t i = 0; i < rest.size(); i += 2) reply.content.push_back(ToolCall{.id = rest.substr(i, 1)});
  return share(std::move(reply));
}

std::string show_message(const AgentMessage& message) {
  // A notice comes back as a user's message too, but its content isn't a plain SharedText.
  if (const auto* user = std::get_if<UserMessage>(&message))
    return std::holds_alternative<SharedText>(user->content) ? "u" : "n";
  if (const auto* result = std::get_if<ToolResultMessage>(&message)) {
    EXPECT_EQ(result->is_error, result->timestamp == 7);
    return (result->is_error ? "!" : "r:") + result->tool_call_id;
  }
  std::string text = "a";
  for (const ToolCall& call : collect_tool_calls(std::get<AssistantMessage>(message).content))
    text += (text == "a" ? ":" : ",") + call.id;
  return text;
}

TEST(RepairOrphanedToolCalls, GivesEachCallItsOneResult) {
  // A late result moves up to its call, as in "a:x u r:x a", unless another reply came between:
  // then the call is answered as interrupted and the result dropped.
  const std::pair<std::string, std::string> cases[] = {
      {"u a:x,y r:y r:x u a", "u a:x,y r:y r:x u a"},
      {"u a:x,y", "u a:x,y !x !y"},
      {"a:x,y r:y u a", "a:x,y r:y !x u a"},
      {"a:x u r:x a", "a:x r:x u a"},
      {"a:x n r:x", "a:x r:x n"},
      {"a:x r:x r:x u", "a:x r:x u"},
      {"r:x u a", "u a"},
      {"a:x a:y r:y", "a:x !x a:y r:y"},
      {"a:x a r:x", "a:x !x a"},
      {"", ""},
  };
  for (const auto& [given, expected] : cases) {
    std::vector<SharedMessage> messages;
    // An empty word would be read as a reply without calls, so it is skipped and "" stands for an
    // empty conversation.
    for (const auto word : split(given, ' '))
      if (!word.empty()) messages.push_back(read_message(std::string(word)));
    std::vector<std::string> shown;
    for (const auto& message : repair_orphaned_tool_calls(messages)) shown.push_back(show_message(*message));
    EXPECT_EQ(join(shown, " "), expected) << given;
  }
}

TEST(RepairOrphanedToolCalls, PutsCustomMessagesIntoWords) {
  const auto words_for = [](CustomMessage message) -> std::string {
    const auto messages = repair_orphaned_tool_calls({share(std::move(message))});
    return messages.empty() ? "-" : std::get<SharedText>(std::get<UserMessage>(*messages[0]).content).str();
  };
  EXPECT_EQ(words_for(build_branch_summary_message({"S", "id"}, 1)),
            "The following is a summary of a branch that this conversation came back "
            "from:\n\n<summary>\nS</summary>");
  EXPECT_EQ(words_for(build_compaction_summary_message({"S", 5}, 1)),
            "The conversation history before this point was compacted into the following summary:\n\n"
            "<summary>\nS\n</summary>");

  const auto shell = [&](std::string_view data) {
    return words_for({.role = "bashExecution", .data = parse_json(data).value()});
  };
  // A member that isn't known does no harm, and an exit code of 0 isn't mentioned.
  EXPECT_EQ(shell(R"({"command":"ls","output":"","exitCode":0,"other":1})"), "Ran `ls`\n(no output)");
  EXPECT_EQ(shell(R"({"command":"make","output":"x","exitCode":2,"truncated":true,"fullOutputPath":"/p"})"),
            "Ran `make`\n```\nx\n```\n\nCommand exited with code 2\n\n[Output truncated. Full output: /p]");
  // Cancelling goes before the exit code: 130 doesn't show up.
  EXPECT_EQ(shell(R"({"command":"ls","output":"","exitCode":130,"cancelled":true})"),
            "Ran `ls`\n(no output)\n\n(command cancelled)");
  EXPECT_EQ(shell(R"({"command":"ls","output":"","excludeFromContext":true})"), "-");
  // Without "output" the data can't be read, so the message is left out.
  EXPECT_EQ(shell(R"({"command":"ls"})"), "-");
  EXPECT_EQ(words_for({.role = "BashExecution"}), "-");
  EXPECT_EQ(words_for({.role = "custom"}), "-");
}

}  // namespace
}  // namespace corvid
