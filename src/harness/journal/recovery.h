// What an interrupted run has left: half a reply, tool calls without results, an operation without end.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "harness/harness.h"
#include "harness/run/run.h"

namespace corvid {

/// What a run has streamed and not stored, ready to be added to the conversation: each reply as far as
/// it came, marked as interrupted, and results for the tool calls that have none.
Result<std::vector<SharedMessage>> salvage_interrupted_run(const SessionStorage& session,
                                                           const std::string& run_id);

/// Ends the operation that an earlier one has left open, and stores what it had said. What can't be
/// stored becomes a warning. Does nothing when there is none.
Result<> close_interrupted_operation(AgentHarness& harness);

/// As above, for a session that gets its harness only now. Answers the run that is to go on.
Result<std::optional<ResumeMarker>> recover_interrupted_operation(SessionStorage& session);

/// Goes on with the run that recover_interrupted_operation has found, a limited number of times. Nothing
/// happens when there is none, or when it had come to its last reply.
Result<RunOutcome> continue_interrupted_run(AgentHarness& harness);

}  // namespace corvid
