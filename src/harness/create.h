// A harness over a session.
#pragma once

#include "harness/handle.h"
#include "harness/harness.h"

namespace corvid {

struct HarnessCreateOptions {
  SessionHandle session;
  HarnessSettings settings;
  QueueModes queue_modes = {};
  HarnessSinks sinks = {};
};

/// Takes up what an earlier harness of the same session has left: queued messages, and an operation that
/// was cut off.
Result<HarnessHandle> create_agent_harness(HarnessCreateOptions options);

}  // namespace corvid
