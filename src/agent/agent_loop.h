// The turn loop: asks the model, runs the tools that it calls for, hands back what they found, and asks
// again until nothing is left to do. It knows nothing of sessions.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "agent/events.h"
#include "agent/tool.h"
#include "ai/provider.h"
#include "base/cancel.h"

namespace corvid {

struct AgentContext {
  std::string system_prompt;
  std::vector<SharedMessage> messages;  // the conversation so far, custom messages included
  std::vector<SharedTool> tools;
};

enum class LoopOutcome : uint8_t {
  completed,
  aborted,
  failed,  // the last reply says why
};

struct LoopResult {
  LoopOutcome outcome;
  std::vector<SharedMessage> new_messages;  // all that the loop added to the conversation
};

/// What the loop needs of whoever runs it. Called on the thread of the run.
class AgentLoopHooks {
 public:
  virtual ~AgentLoopHooks() = default;

  virtual AssistantEventStream stream_reply(const ProviderContext& context) = 0;
  /// Turns messages into those that a model reads. The loop hands over what is new since the last
  /// request, which begins with a reply; at first and after a change of context, everything.
  virtual std::vector<SharedMessage> convert_messages(std::vector<SharedMessage> messages) = 0;
  /// Called before every request. Messages that it answers take the place of the context's.
  virtual std::optional<std::vector<SharedMessage>> before_request(const std::vector<SharedMessage>&) {
    return std::nullopt;
  }
  /// Called after every turn; true ends the run.
  virtual bool should_stop() { return false; }

  /// What a person has said meanwhile. Asked at the start and after every turn.
  virtual std::vector<SharedMessage> take_steering_messages() { return {}; }
  /// What is to be done next. Asked when the run would end.
  virtual std::vector<SharedMessage> take_follow_up_messages() { return {}; }

  virtual void emit(const AgentEvent& event) = 0;
};

/// Runs until the model has nothing more to do. An error means that no reply came at all.
Result<LoopResult, AgentLoopError> start_agent_loop(AgentContext context, AgentLoopHooks& hooks,
                                                    const CancelToken& cancel);

/// As above, but begins with the tool calls of the reply that the conversation ends with.
Result<LoopResult, AgentLoopError> continue_agent_loop(AgentContext context, AgentLoopHooks& hooks,
                                                       const CancelToken& cancel);

}  // namespace corvid
