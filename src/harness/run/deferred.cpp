#include "harness/run/deferred.h"

#include <algorithm>

#include "harness/journal/operations.h"
#include "harness/journal/recovery.h"
#include "harness/run/context_messages.h"
#include "harness/run/run_hooks.h"

namespace corvid {
namespace {

Result<SharedEntry> find_suspended_operation(const SessionStorage& session, const std::string& id) {
  const auto entries = TRY(session.list_branch_entries({.type = EntryType::message}));
  for (const SharedEntry& entry : entries) {
    const auto* reply = entry->message<AssistantMessage>();
    if (reply && reply->deferred && (reply->deferred->id == id || entry->id == id)) return entry;
  }
  return fail(ErrorKind::not_found, "no suspended operation matches '{}'", id);
}

Result<SharedMessage> poll_reply(const DeferredHandle& handle, const HarnessSettings& settings,
                                 const StreamOptions& options) {
  const auto provider = std::ranges::find(settings.providers, handle.provider, &ModelProvider::name);
  if (provider == settings.providers.end())
    return fail("no provider '{}' is registered for the deferred handle the run parked on", handle.provider);
  DeferredPoller* poller = (*provider)->deferred_poller();
  if (!poller) return fail("resume_deferred: this provider has no long-poll continuation");
  AssistantEventStream stream = poller->poll_deferred(handle, options);
  const auto reply = stream.final_message();
  if (!reply) return fail("the deferred poll produced no message: {}", unfinished_stream_error);
  return std::make_shared<const AgentMessage>(*reply);
}

}  // namespace

Result<RunOutcome> resume_deferred(AgentHarness& harness, const std::string& id) {
  auto operation = TRY(harness.begin_run());
  SessionStorage& session = harness.session();
  const SharedEntry entry = TRY(find_suspended_operation(session, id));
  const DeferredHandle& handle = *entry->message<AssistantMessage>()->deferred;
  const HarnessSettings settings = TRY(harness.settings());
  const SharedMessage message =
      TRY(poll_reply(handle, settings, request_options(harness, settings, operation.token())));
  const RunOutcome outcome = outcome_of_reply(message);
  if (outcome.end == RunEnd::aborted) {  // it can still be fetched
    TRY(drain_lane_after_run(harness, operation, {}));
    return outcome;
  }

  // A run that began later may be parked, too: it ends here, as it does when any other run begins.
  SharedRecord parked = session.open_operation();
  if (parked && parked->seq > entry->seq) {
    TRY(close_interrupted_operation(harness));
    parked = nullptr;
  }
  TRY(session.append_entry({session.next_id(), MessageEntry{message}}));
  harness.announce({message});
  if (outcome.end != RunEnd::deferred) {
    if (parked)
      append_operation_finished(session, parked->id,
                                outcome.error ? OperationOutcome::failed : OperationOutcome::completed,
                                outcome.error);
    if (!outcome.error && !collect_tool_calls(std::get<AssistantMessage>(*message).content).empty())
      return execute_run(harness, std::move(operation), {.continues_reply = true});
  }
  TRY(drain_lane_after_run(harness, operation, {}));
  return outcome;
}

}  // namespace corvid
