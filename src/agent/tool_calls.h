// Runs the tool calls of one reply.
#pragma once

#include <vector>

#include "agent/events.h"
#include "agent/tool.h"
#include "base/cancel.h"

namespace corvid {

struct ToolCallResults {
  std::vector<SharedMessage> messages;  // a ToolResultMessage for each call, in the calls' order
  bool terminate = false;               // there were calls, and every one asked to end the run
};

/// Runs the calls side by side, or one by one where a tool among them needs that. But what looks at files or
/// changes them sees all that the reply did to them before, commands included, and commands and other tools
/// see the changes. Until then a call waits, although it counts as started. Whatever goes wrong with a call
/// becomes its result, for the model to read. Once the token has fired no further call is started, and those
/// left out have no result. Returns when every call that was started has ended.
ToolCallResults execute_tool_calls(const std::vector<ToolCall>& calls, const std::vector<SharedTool>& tools,
                                   const CancelToken& cancel, const AgentEventSink& emit);

/// Answers the calls of a reply that was cut off at its output limit, without running them.
ToolCallResults refuse_cut_off_tool_calls(const std::vector<ToolCall>& calls, const AgentEventSink& emit);

}  // namespace corvid
