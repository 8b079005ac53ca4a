/*
 * Stores messages in the session without starting a run, or queues them while an operation is
 * active. Waiting messages are taken and stored under the admission lock but announced after its
 * release, so that a listener can add a message in turn. The end of an operation flushes what was
 * queued meanwhile and frees the harness only once nothing waits.
 */
#include "harness/run/context_messages.h"

#include "base/time.h"
#include "harness/session/messages.h"

namespace corvid {
namespace {

// Adds what it could store to `stored`, which is to be announced when the lock is free again.
Result<> store_waiting(AgentHarness& harness, const AgentHarness::Lock& held,
                       std::vector<SharedMessage>& stored) {
  std::vector<QueuedMessage> waiting = harness.queues(held).take(QueueKind::context);
  for (size_t i = 0; i < waiting.size(); ++i) {
    // The entry gets the id that the message was queued under; by it, restoring the queues can
    // tell that the message was delivered.
    auto entry = harness.session().append_entry({waiting[i].id, MessageEntry{waiting[i].message}});
    if (!entry) {
      // Drops only what was stored. If the second of three fails, the second and third go back to
      // the front, in order.
      waiting.erase(waiting.begin(), waiting.begin() + i);
      harness.queues(held).put_back(std::move(waiting));
      return std::unexpected(std::move(entry).error());
    }
    stored.push_back(waiting[i].message);
  }
  return {};
}

}  // namespace

Result<ContextAppend> append_context_message(AgentHarness& harness, AgentHarness::Lock held,
                                             SharedMessage message) {
  TRY(harness.require_open());
  SessionStorage& session = harness.session();
  if (harness.active_operation()) {
    std::string id = TRY(harness.queues(held).enqueue(message, QueueKind::context));
    return ContextAppend{.id = std::move(id), .queued = true};
  }

  std::vector<SharedMessage> stored;
  const std::string id = session.next_id();
  Result<> result = store_waiting(harness, held, stored);
  // The new message is tried only when all older ones were stored, so it can't overtake them.
  if (result) {
    if (auto entry = session.append_entry({id, MessageEntry{message}}); entry)
      stored.push_back(message);
    else
      result = std::unexpected(std::move(entry).error());
  }
  held.unlock();
  harness.announce(stored);
  if (!result) {
    harness.warn({.subject = "a message you sent", .message = result.error().message, .unsent = message});
    return std::unexpected(std::move(result).error());
  }
  return ContextAppend{.id = id};
}

Result<> append_notice(AgentHarness& harness, std::string_view kind, const std::string& text) {
  const auto message = std::make_shared<const AgentMessage>(
      build_custom_message(kind, SharedText(text), /*display=*/true, {}, now_ms()));
  TRY(harness.session().append_entry({harness.session().next_id(), MessageEntry{message}}));
  harness.announce({message});
  return {};
}

Result<std::vector<SharedMessage>> flush_pending_context(AgentHarness& harness) {
  std::vector<SharedMessage> stored;
  // The lock is a temporary that lives to the end of this statement, so it is free before the
  // announcement.
  Result<> result = store_waiting(harness, harness.lock_admission(), stored);
  harness.announce(stored);
  if (!result) return std::unexpected(std::move(result).error());
  return stored;
}

Result<> drain_lane_after_run(AgentHarness& harness, AgentHarness::Operation& operation,
                              std::optional<OperationOutcome> run_outcome) {
  while (true) {
    TRY(flush_pending_context(harness));
    if (run_outcome) {
      // Read after the flush, so that the leaf takes in the messages just stored.
      const auto leaf = TRY(harness.session().lane_leaf());
      harness.notify(RunEndNotice{.run_id = operation.id(), .leaf_id = leaf, .outcome = *run_outcome});
      // Another round of the loop must not announce the same end again.
      run_outcome.reset();
    }
    // Whatever comes from now on finds the harness free, so nothing is left waiting.
    const AgentHarness::Lock held = harness.lock_admission();
    // The check and the end happen under one lock. A message queued during the announcements above
    // sends the loop round again instead of being left behind.
    if (harness.queues(held).waiting(QueueKind::context).empty()) return operation.end(), Result<>();
  }
}

}  // namespace corvid
