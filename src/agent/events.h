// What a run reports while it works, and to whom.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "agent/tool.h"
#include "ai/event_stream.h"
#include "ai/message.h"

namespace corvid {

struct AgentStartEvent {};
struct AgentEndEvent {
  std::vector<SharedMessage> messages;  // all that the run added to the conversation
};
/// A reply failed, and will be asked for again.
struct RetryScheduledEvent {
  uint32_t attempt = 0;
  uint32_t max_retries = 0;
  std::chrono::milliseconds delay{};
  std::string error_message;
};

// A turn is one reply and the tool calls in it.
struct TurnStartEvent {};
struct TurnEndEvent {
  SharedMessage message;
  std::vector<SharedMessage> tool_results;
};

struct MessageStartEvent {
  SharedMessage message;
};
/// A reply has grown. Only between its start and its end.
struct MessageUpdateEvent {
  AssistantMessageEvent event;
};
struct MessageEndEvent {
  SharedMessage message;
};

struct ToolStartEvent {
  std::string tool_call_id;
  std::string tool_name;
  ToolArguments arguments;  // as the model wrote them
};
/// What a running call can show already.
struct ToolUpdateEvent {
  std::string tool_call_id;
  std::string tool_name;
  ToolArguments arguments;  // as the tool got them
  AgentToolResult partial_result;
};
struct ToolEndEvent {
  std::string tool_call_id;
  std::string tool_name;
  AgentToolResult result;
  bool is_error = false;
};

struct AgentEvent : std::variant<AgentStartEvent, AgentEndEvent, RetryScheduledEvent, TurnStartEvent,
                                 TurnEndEvent, MessageStartEvent, MessageUpdateEvent, MessageEndEvent,
                                 ToolStartEvent, ToolUpdateEvent, ToolEndEvent> {
  using variant::variant;

  /// What clients call it: "agent_start", "message_update", "tool_execution_end".
  std::string_view type() const;
};

/// The run goes on when this returns, so events arrive one at a time, in order.
using AgentEventSink = std::function<void(const AgentEvent&)>;

}  // namespace corvid
