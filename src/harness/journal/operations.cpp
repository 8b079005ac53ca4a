/*
 * Writes the records that mark an operation's start and end in the session's journal, and the
 * compaction entry together with the records that belong to it. The start record carries the
 * operation's own id; the others name that id as run_id, which ties them to it. Starting and
 * compacting report failure to the caller, while finishing logs it.
 */
#include "harness/journal/operations.h"

#include "base/log.h"

namespace corvid {

Result<> append_operation_started(SessionStorage& session, const std::string& operation_id,
                                  OperationIntent intent) {
  // If the leaf can't be read, the failure is returned and nothing is recorded.
  auto leaf = TRY(session.lane_leaf());
  return session.append_record(
      {.id = operation_id,
       .content = OperationStarted{.source_leaf_id = std::move(leaf), .intent = std::move(intent)}});
}

void append_operation_finished(SessionStorage& session, const std::string& operation_id,
                               OperationOutcome outcome, const std::optional<OperationError>& error) {
  const auto appended = session.append_record(
      {.id = session.next_id(),
       .content = OperationFinished{.run_id = operation_id, .outcome = outcome, .error = error}});
  if (!appended)
    log_warn("corvid_harness::agent_harness", "could not record the end of an operation",
             {{"operation", operation_id}, {"error", appended.error().message}});
}

Result<SharedEntry> commit_compaction_entry(SessionStorage& session, const std::string& operation_id,
                                            CompactionEntry compaction, CompactionReason reason) {
  // The id is drawn first, because the deferred write, the entry and the step attempt all have to
  // name it.
  const ProvisionedEntry entry{session.next_id(), std::move(compaction)};
  const std::string id = entry.id;
  return session.append_record_entry_record(
      {.id = session.next_id(), .content = WriteDeferred{.run_id = operation_id, .target = entry}}, entry,
      "main",
      {.id = session.next_id(),
       .content = StepAttempt{.run_id = operation_id,
                              .step = StepKind::compaction,
                              .attempt = 1,
                              .result_entry_id = id,
                              .compaction_reason = reason}});
}

}  // namespace corvid
