#include "ai/providers/history.h"

#include <gmock/gmock.h>

namespace corvid {
namespace {

SharedMessage reply(std::vector<Content> calls) {
  return std::make_shared<const AgentMessage>(AssistantMessage{.content = std::move(calls)});
}
SharedMessage result(std::string_view id, std::string_view text) {
  return std::make_shared<const AgentMessage>(
      ToolResultMessage{.tool_call_id = std::string(id), .tool_name = "t", .content = {TextContent{text}}});
}

// Services refuse a whole conversation for one name or id that they don't like.
TEST(History, GivesCallsNamesAndIdsThatPass) {
  const std::vector<SharedMessage> messages = {
      reply({ToolCall{"", "functions.read"}, ToolCall{"", ""}}),
      result("", "1"),
      result("", "2"),
      reply({ToolCall{"call_0", "ls"}}),
      result("call_0", "3"),
      reply({ToolCall{"call_0", "ls"}, ToolCall{"call_0|fc_1", "ls"}}),
      result("call_0|fc_1", "5"),
      result("call_0", "4")};
  std::string told;
  for (const SharedMessage& message : pair_tool_results(messages)) {
    if (const auto* said = std::get_if<AssistantMessage>(&*message))
      for (const ToolCall& call : collect_tool_calls(said->content)) told += call.name + "!" + call.id + " ";
    if (const auto* answer = std::get_if<ToolResultMessage>(&*message))
      told += join_text_parts(answer->content, "") + "=" + answer->tool_call_id + " ";
  }
  EXPECT_EQ(told,
            "functions_read!call_2 unknown!call_3 1=call_2 2=call_3 ls!call_0 3=call_0 "
            "ls!call_0_2 ls!call_0_3 5=call_0_3 4=call_0_2 ");
}

}  // namespace
}  // namespace corvid
