// One run of the agent, from prompt to outcome.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "harness/harness.h"

namespace corvid {

enum class RunEnd : uint8_t {
  completed,
  aborted,
  failed,
  deferred,       // the service delivers the reply later; the run is parked until then
  nothing_to_do,  // no run was started
  queued,         // a message waits for the active run
  appended,       // a message joined the conversation without a run
};

struct RunOutcome {
  RunEnd end;
  SharedMessage reply = {};                  // the newest of the run, if there was one
  std::optional<OperationError> error = {};  // of `failed`
  std::string entry_id = {};                 // of `queued` and `appended`: the message's
};

struct RunRequest {
  std::vector<SharedMessage> messages = {};
  std::vector<QueuedMessage> queued = {};   // taken from a queue; what can't be stored goes back
  std::optional<ResumeMarker> resume = {};  // the interrupted run that this one goes on with
  bool continues_reply = false;             // begins with the tool calls of the newest reply; no retries
};

/// What a run comes to that ends with this reply.
RunOutcome outcome_of_reply(const SharedMessage& message);

/// Runs on this thread until the outcome is known. An error means that the conversation couldn't be read
/// or written, or that the harness was closed; the next operation then picks up what the run has left.
Result<RunOutcome> execute_run(AgentHarness& harness, AgentHarness::Operation operation, RunRequest request);

/// Makes the messages' images fit, then begins a run with them. When it is stopped before that, they wait as
/// follow-ups.
Result<RunOutcome> start_run(AgentHarness& harness, RunRequest request);

}  // namespace corvid
