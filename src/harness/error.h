// What the harness itself refuses. The errors of its session pass through as they are.
#pragma once

#include "base/result.h"
#include "harness/session/journal_record.h"

namespace corvid {

std::unexpected<Error> harness_closed_error();
/// Kind busy: a harness does one thing at a time.
std::unexpected<Error> lane_busy_error(OperationKind active);
/// The same, for whoever wants to go back in the conversation meanwhile.
std::unexpected<Error> busy_tree_error();

}  // namespace corvid
