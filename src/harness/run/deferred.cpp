#include "harness/run/deferred.h"

#include <algorithm>
#include <set>

#include "harness/journal/operations.h"
#include "harness/journal/recovery.h"
#include "harness/run/context_messages.h"
#include "harness/run/run_hooks.h"

namespace corvid {
namespace {

// Stands behind a reply that was put off again under a new handle, and names the old one.
constexpr std::string_view replaced_handle_entry = "corvid:replaced-deferred-handle";

std::string_view replaced_handle(const SessionEntry& entry) {
  const auto* note = entry.as<CustomEntry>();
  if (!note || note->custom_type != replaced_handle_entry || !note->data) return {};
  return string_member(**note->data, "id").value_or("");
}

// A reply that was fetched keeps the handle that it was fetched by. Neither that one nor one that was
// replaced may be asked again: the tool calls of the reply would run twice.
Result<SharedEntry> find_suspended_operation(const SessionStorage& session, const std::string& id) {
  const auto entries = TRY(session.list_branch_entries());
  std::set<std::string_view> fetched;
  for (const SharedEntry& entry : entries) {
    if (const auto handle = replaced_handle(*entry); !handle.empty()) fetched.insert(handle);
    const auto* reply = entry->message<AssistantMessage>();
    if (!reply || !reply->deferred) continue;
    const std::string& handle = reply->deferred->id;
    if (reply->stop_reason != StopReason::deferred)
      fetched.insert(handle);
    else if ((handle == id || entry->id == id) && !fetched.contains(handle))
      return entry;
  }
  return fail(ErrorKind::not_found, "no suspended operation matches '{}'", id);
}

Result<AssistantMessage> poll_reply(const DeferredHandle& handle, const HarnessSettings& settings,
                                    const StreamOptions& options) {
  const auto provider = std::ranges::find(settings.providers, handle.provider, &ModelProvider::name);
  if (provider == settings.providers.end())
    return fail("no provider '{}' is registered for the deferred handle the run parked on", handle.provider);
  DeferredPoller* poller = (*provider)->deferred_poller();
  if (!poller)
    return fail(
        "harness feature 'resume_deferred: this provider has no long-poll continuation' is not implemented");
  AssistantEventStream stream = poller->poll_deferred(handle, options);
  const auto reply = stream.final_message();
  if (!reply) return fail("the deferred poll produced no message: {}", unfinished_stream_error);
  return *reply;
}

struct FetchedReply {
  SharedEntry suspended;  // the entry that it was to be fetched for
  SharedMessage message;
};

Result<FetchedReply> fetch_reply(AgentHarness& harness, const AgentHarness::Operation& operation,
                                 const std::string& id) {
  SharedEntry suspended = TRY(find_suspended_operation(harness.session(), id));
  const DeferredHandle& handle = *suspended->message<AssistantMessage>()->deferred;
  const HarnessSettings settings = TRY(harness.settings());
  AssistantMessage reply =
      TRY(poll_reply(handle, settings, request_options(harness, settings, operation.token())));
  using enum StopReason;
  if (reply.stop_reason != deferred && reply.stop_reason != error && reply.stop_reason != aborted)
    reply.deferred = handle;
  return FetchedReply{std::move(suspended), std::make_shared<const AgentMessage>(std::move(reply))};
}

// The reply comes first: if only one of the two is stored, it can still be fetched.
Result<> store_reply(SessionStorage& session, const SharedEntry& suspended, const SharedMessage& message) {
  TRY(session.append_entry({session.next_id(), MessageEntry{message}}));
  const auto& reply = std::get<AssistantMessage>(*message);
  const std::string& asked = suspended->message<AssistantMessage>()->deferred->id;
  if (reply.stop_reason != StopReason::deferred || !reply.deferred || reply.deferred->id == asked) return {};
  TRY(session.append_entry({session.next_id(), CustomEntry{std::string(replaced_handle_entry),
                                                           SharedJson(JsonObject{{"id", asked}})}}));
  return {};
}

}  // namespace

Result<RunOutcome> resume_deferred(AgentHarness& harness, const std::string& id) {
  auto operation = TRY(harness.begin_run());
  const auto fetched = fetch_reply(harness, operation, id);
  if (!fetched) {
    // What was said meanwhile joins the conversation all the same.
    TRY(drain_lane_after_run(harness, operation, {}));
    return std::unexpected(fetched.error());
  }
  const auto& [entry, message] = *fetched;
  const RunOutcome outcome = outcome_of_reply(message);
  if (outcome.end == RunEnd::aborted) {  // it can still be fetched
    TRY(drain_lane_after_run(harness, operation, {}));
    return outcome;
  }

  SessionStorage& session = harness.session();
  // A run that began later may be parked, too: it ends here, as it does when any other run begins.
  SharedRecord parked = session.open_operation();
  if (parked && parked->seq > entry->seq) {
    TRY(close_interrupted_operation(harness));
    parked = nullptr;
  }
  TRY(store_reply(session, entry, message));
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
