// The journal's record of operations: their start, their end, and the summary that one leaves.
#pragma once

#include <optional>
#include <string>

#include "harness/session/storage.h"

namespace corvid {

Result<> append_operation_started(SessionStorage& session, const std::string& operation_id,
                                  OperationIntent intent);

/// Never keeps an operation from ending: a failure is only logged.
void append_operation_finished(SessionStorage& session, const std::string& operation_id,
                               OperationOutcome outcome, const std::optional<OperationError>& error = {});

Result<SharedEntry> commit_compaction_entry(SessionStorage& session, const std::string& operation_id,
                                            CompactionEntry compaction, CompactionReason reason);

}  // namespace corvid
