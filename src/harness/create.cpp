#include "harness/create.h"

#include "harness/journal/recovery.h"
#include "harness/run/context_messages.h"

namespace corvid {

Result<HarnessHandle> create_agent_harness(HarnessCreateOptions options) {
  auto queues = TRY(MessageQueues::restore(options.session, options.queue_modes));
  auto interrupted_run = TRY(recover_interrupted_operation(*options.session));
  const auto harness =
      std::make_shared<AgentHarness>(std::move(options.session), std::move(options.settings),
                                     std::move(queues), std::move(options.sinks), std::move(interrupted_run));
  // They go on waiting then, for the next run.
  if (const auto flushed = flush_pending_context(*harness); !flushed)
    harness->warn({.subject = "a message you sent", .message = flushed.error().message});
  return HarnessHandle(harness);
}

}  // namespace corvid
