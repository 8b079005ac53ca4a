/*
 * Holds waiting messages in one deque for each kind of queue and mirrors them in the session's
 * journal. Enqueuing and cancelling write records; taking writes none, because a message counts as
 * delivered once an entry with its id exists. Restoring therefore rebuilds the queues from the
 * enqueued records, less those that were cancelled or have become entries. Each item also carries
 * its kind, which tells where to put it back.
 */
#include "harness/run/queues.h"

#include <algorithm>
#include <unordered_set>

#include "ai/content.h"
#include "base/log.h"

namespace corvid {

constexpr Field queue_modes_fields[]{field<&QueueModes::steering>("steeringMode"),
                                     field<&QueueModes::follow_up>("followUpMode")};
constexpr FieldList QueueModes::fields = queue_modes_fields;

// Gives an empty string for a message that isn't a user's. Content in blocks yields its text
// parts, joined by line breaks.
std::string queued_message_text(const AgentMessage& message) {
  const auto* user = std::get_if<UserMessage>(&message);
  if (!user) return "";
  if (const auto* text = std::get_if<SharedText>(&user->content)) return text->str();
  return join_text_parts(std::get<std::vector<Content>>(user->content), "\n");
}

Result<MessageQueues> MessageQueues::restore(SessionHandle session, const QueueModes& modes) {
  MessageQueues queues(std::move(session), modes);
  std::unordered_set<std::string> cancelled;
  const auto withdrawn = TRY(queues.session_->list_records({.type = RecordType::queue_cancelled}));
  // Collected first, so that one look at each enqueued record below decides whether it still
  // waits.
  for (const SharedRecord& record : withdrawn) cancelled.insert(record->as<QueueCancelled>()->entry_id);
  const auto enqueued =
      TRY(queues.session_->list_records({.type = RecordType::queue_enqueued, .forward = true}));
  for (const SharedRecord& record : enqueued) {
    const auto& [queue, run_id, target] = *record->as<QueueEnqueued>();
    const auto* entry = std::get_if<MessageEntry>(&target.content);
    // One that has become an entry was delivered.
    if (!entry || cancelled.contains(target.id) || queues.session_->get_entry(target.id)) continue;
    queues.queues_[index(queue)].push_back({target.id, entry->message, queue});
  }
  return queues;
}

Result<std::string> MessageQueues::enqueue(SharedMessage message, QueueKind queue) {
  const std::string id = session_->next_id();
  // The record is written first: if that fails, the message isn't queued in memory either. The
  // record has an id of its own, apart from the one that the message will have as an entry.
  TRY(session_->append_record(
      {.id = session_->next_id(),
       .content = QueueEnqueued{.queue = queue, .target = {id, MessageEntry{.message = message}}}}));
  queues_[index(queue)].push_back({id, std::move(message), queue});
  return id;
}

// Only the two queues of a run have a mode; the context queue is always taken whole.
bool MessageQueues::gives_one(QueueKind queue) const {
  return (queue == QueueKind::steer && modes_.steering == QueueMode::one_at_a_time) ||
         (queue == QueueKind::follow_up && modes_.follow_up == QueueMode::one_at_a_time);
}

std::vector<QueuedMessage> MessageQueues::take(QueueKind queue) {
  auto& items = queues_[index(queue)];
  // With three waiting, one-at-a-time takes 1 and otherwise all 3; the minimum keeps an empty
  // queue at 0.
  const auto end = items.begin() + std::min(items.size(), gives_one(queue) ? size_t{1} : items.size());
  std::vector<QueuedMessage> taken(std::move_iterator(items.begin()), std::move_iterator(end));
  items.erase(items.begin(), end);
  return taken;
}

void MessageQueues::put_back(std::vector<QueuedMessage> messages) {
  // Goes backwards because each one is pushed to the front: b and c put back before d give b, c,
  // d.
  for (auto message = messages.rbegin(); message != messages.rend(); ++message)
    queues_[index(message->queue)].push_front(std::move(*message));
}

bool MessageQueues::cancel(const std::string& id) {
  // Stops at the first queue that held the id. An unknown id removes nothing and leaves no record.
  const auto removed = std::ranges::any_of(queues_, [&](auto& items) {
    return std::erase_if(items, [&](const QueuedMessage& item) { return item.id == id; }) > 0;
  });
  if (removed) record_cancelled(id);
  return removed;
}

// Of the run's queues, what people wrote or all the rest.
std::vector<QueuedMessage> MessageQueues::take_all(bool written) {
  std::vector<QueuedMessage> taken;
  for (const QueueKind queue : {QueueKind::steer, QueueKind::follow_up}) {
    std::deque<QueuedMessage>& items = queues_[index(queue)];
    // Those that stay move to the front and those that leave to the back, both in their old order.
    // When written ones are taken, user messages u1 and u2 around a notice n become n, u1, u2, and
    // the last two leave.
    const auto leaving = std::ranges::stable_partition(items, [&](const QueuedMessage& item) {
      return std::holds_alternative<UserMessage>(*item.message) != written;
    });
    std::ranges::move(leaving, std::back_inserter(taken));
    items.erase(leaving.begin(), leaving.end());
  }
  return taken;
}

std::vector<QueuedMessage> MessageQueues::clear() {
  std::vector<QueuedMessage> cleared = take_all(/*written=*/true);
  // Without these records, restoring the session would queue the messages again.
  for (const QueuedMessage& item : cleared) record_cancelled(item.id);
  return cleared;
}

// Moves what people didn't write from the run's queues to the context queue. The ids stay and no
// cancellation is recorded, since the messages are still to be delivered.
void MessageQueues::leave_to_context() {
  for (QueuedMessage& item : take_all(/*written=*/false)) {
    item.queue = QueueKind::context;
    queues_[index(QueueKind::context)].push_back(std::move(item));
  }
}

void MessageQueues::record_cancelled(const std::string& id) {
  const auto recorded = session_->append_record(
      {.id = session_->next_id(), .content = QueueCancelled{.run_id = {}, .entry_id = id}});
  // The message has already left its queue, so a failure here is logged and doesn't reach the
  // caller.
  if (!recorded)
    log_warn("corvid_harness::agent_harness", "could not record a queue cancellation",
             {{"entry_id", id}, {"error", recorded.error().message}});
}

}  // namespace corvid
