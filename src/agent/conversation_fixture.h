// Short forms of messages and tools, for tests.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "agent/tool.h"
#include "ai/message.h"

namespace corvid {

inline SharedMessage user(std::string_view text) {
  return std::make_shared<const AgentMessage>(UserMessage{.content = SharedText(text)});
}

inline AssistantMessage say(std::string_view text, StopReason stop_reason = StopReason::stop) {
  return {.content = {TextContent{.text = text}}, .stop_reason = stop_reason};
}

// The name has to match that of `EchoTool`, because calls find their tool by name.
inline AssistantMessage call_tool(std::string_view id, StopReason stop_reason = StopReason::tool_use) {
  return {.content = {ToolCall{.id = std::string(id), .name = "echo"}}, .stop_reason = stop_reason};
}

/// "hi !1 =1 done": texts, tool calls and their results.
inline std::string in_short(const std::vector<SharedMessage>& messages) {
  // Messages are separated by spaces, but the parts of one reply aren't: the text "ok" with calls
  // 1 and 2 gives "ok!1!2". Results show only the id of their call, so a failed one looks like any
  // other. A custom message gives "*" and its role.
  std::string text;
  for (const SharedMessage& message : messages) {
    if (!text.empty()) text += " ";
    // Expects plain text: `std::get` throws if the content holds another alternative.
    if (const auto* said = std::get_if<UserMessage>(message.get()))
      text += std::get<SharedText>(said->content).view();
    if (const auto* result = std::get_if<ToolResultMessage>(message.get()))
      text += "=" + result->tool_call_id;
    if (const auto* custom = std::get_if<CustomMessage>(message.get())) text += "*" + custom->role;
    const auto* reply = std::get_if<AssistantMessage>(message.get());
    if (!reply) continue;
    text += join_text_parts(reply->content, "");
    for (const ToolCall& call : collect_tool_calls(reply->content)) text += "!" + call.id;
  }
  return text;
}

/// Answers the id of its call, after `work`.
class EchoTool final : public AgentTool {
 public:
  // Without `work` the function is empty, and `execute` skips it. Otherwise it runs inside the
  // call and gets the call's token, so a test can hold a call up until it is cancelled.
  explicit EchoTool(std::function<void(const CancelToken&)> work = {}) : work_(std::move(work)) {}

  const Tool& definition() const override { return definition_; }
  Result<AgentToolResult, AgentLoopError> execute(const std::string& call_id, const Json&,
                                                  const CancelToken& cancel,
                                                  const ToolUpdateSink&) const override {
    if (work_) work_(cancel);
    return AgentToolResult{.content = {TextContent{.text = call_id}}};
  }

 private:
  const Tool definition_{.name = "echo"};
  const std::function<void(const CancelToken&)> work_;
};

}  // namespace corvid
