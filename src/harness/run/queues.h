// Messages that wait: for the next turn of a run, for its end, for the next run, or for an idle moment.
#pragma once

#include <array>
#include <deque>
#include <string>
#include <vector>

#include "harness/run/queue_modes.h"
#include "harness/session/storage.h"

namespace corvid {

struct QueuedMessage {
  std::string id;  // the message keeps it when it becomes an entry
  SharedMessage message;
  QueueKind queue;
};

/// What a person reads of a message that waits.
std::string queued_message_text(const AgentMessage& message);

/// One queue for each kind, each noted down in the journal before it changes. Has no lock of its own.
class MessageQueues {
 public:
  /// Takes up what the journal says is still waiting.
  static Result<MessageQueues> restore(SessionHandle session, const QueueModes& modes);

  /// Returns the message's id.
  Result<std::string> enqueue(SharedMessage message, QueueKind queue);
  void set_modes(const QueueModes& modes) { modes_ = modes; }
  /// One message or all, as the queue's mode says.
  std::vector<QueuedMessage> take(QueueKind queue);
  /// Messages that were taken and not stored come first again, in their order.
  void put_back(std::vector<QueuedMessage> messages);

  bool cancel(const std::string& id);
  /// Empties the queues of the run, steering and follow-up, of what people wrote. They could send it again,
  /// but not a sub-agent's report.
  std::vector<QueuedMessage> clear();
  /// The others go over to those that wait for an idle moment.
  void leave_to_context();

  const std::deque<QueuedMessage>& waiting(QueueKind queue) const { return queues_[index(queue)]; }

 private:
  MessageQueues(SessionHandle session, const QueueModes& modes)
      : session_(std::move(session)), modes_(modes) {}
  static size_t index(QueueKind queue) { return static_cast<size_t>(queue); }
  bool gives_one(QueueKind queue) const;
  std::vector<QueuedMessage> take_all(bool written);
  void record_cancelled(const std::string& id);

  SessionHandle session_;
  QueueModes modes_;
  std::array<std::deque<QueuedMessage>, 4> queues_;
};

}  // namespace corvid
