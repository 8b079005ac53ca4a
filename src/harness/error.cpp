#include "harness/error.h"

namespace corvid {

std::unexpected<Error> harness_closed_error() {
  return fail("AgentHarness was closed");
}

std::unexpected<Error> lane_busy_error(OperationKind active) {
  return fail(ErrorKind::busy, "Lane main already has an active {} operation", enum_text(active));
}

std::unexpected<Error> busy_tree_error() {
  return fail(
      ErrorKind::busy,
      "The agent is still working here. Stop it or wait for its end, then go back in the conversation.");
}

}  // namespace corvid
