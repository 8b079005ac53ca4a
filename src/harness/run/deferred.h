// Replies that a service delivers later: the run is parked until someone fetches them.
#pragma once

#include <string>

#include "harness/harness.h"
#include "harness/run/run.h"

namespace corvid {

/// Fetches the reply, by the id of its handle or of the entry that holds it, and goes on with its run.
/// `deferred` again when the service still isn't done.
Result<RunOutcome> resume_deferred(AgentHarness& harness, const std::string& id);

}  // namespace corvid
