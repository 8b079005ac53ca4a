#include "harness/journal/recovery.h"

#include "harness/journal/operations.h"

namespace corvid {
namespace {

// What its run had said isn't recovered yet.
Result<> close_open_operation(SessionStorage& session) {
  const SharedRecord open = session.open_operation();
  if (!open) return {};
  append_operation_finished(
      session, open->id, OperationOutcome::aborted,
      OperationError{"interrupted", "Operation was interrupted before it could finish"});
  return {};
}

}  // namespace

Result<std::vector<SharedMessage>> salvage_interrupted_run(SessionStorage& /*session*/,
                                                           const std::string& /*run_id*/) {
  return std::vector<SharedMessage>();
}

Result<> close_interrupted_operation(AgentHarness& harness) {
  return close_open_operation(harness.session());
}

Result<std::optional<ResumeMarker>> recover_interrupted_operation(SessionStorage& session) {
  TRY(close_open_operation(session));
  return std::nullopt;
}

Result<RunOutcome> continue_interrupted_run(AgentHarness& harness) {
  TRY(harness.require_open());
  return RunOutcome{.end = RunEnd::nothing_to_do};
}

}  // namespace corvid
