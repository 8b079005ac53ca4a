// What happens in an agent session, on its way to whoever watches it.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <variant>

#include "agent/events.h"
#include "base/queue.h"
#include "base/shared_json.h"
#include "base/task.h"
#include "core/agent/ongoing_events.h"

namespace corvid {

/// An event of a run, or one that is JSON from the start. It becomes JSON where someone reads it, so a
/// session that nobody watches pays nothing.
struct SessionEvent : OngoingEvents::Event {
  using variant::variant;
  explicit SessionEvent(OngoingEvents::Event event) : variant(std::move(event)) {}
  Json to_json() const;
};
using SharedSessionEvent = std::shared_ptr<const SessionEvent>;

/// The events of one session, whichever backend it has just now: readers stay when a backend goes, and
/// hear "resync" when the next one comes. Keeps the newest for slow readers. Any thread may call.
class SessionEvents {
 public:
  using Reader = Broadcast<SharedSessionEvent>::Reader;

  /// Once a reply is longer than 4 KiB, pieces of one block that come within 50 ms leave as one event:
  /// each event shows the whole reply so far, and its cost must not grow with the square of its length.
  void publish(SessionEvent event);

  struct Subscription {
    Reader reader;
    OngoingEvents ongoing;  // as things stand before the reader's first event
  };
  Subscription subscribe();

  /// A backend begins to publish here. `room` is how many events are kept.
  void begin_backend(size_t room = usual_room);

 private:
  static constexpr size_t usual_room = 512;

  void hold_back(MessageUpdateEvent update);
  void send(SessionEvent event);
  void send_waiting();

  Broadcast<SharedSessionEvent> channel_{usual_room};
  std::mutex mutex_;  // keeps the events in order, so it is held while they are sent
  OngoingEvents ongoing_;
  std::optional<MessageUpdateEvent> waiting_;
  bool leaves_soon_ = false;  // a task sends what waits
  bool had_backend_ = false;
  TaskGroup tasks_;
};

}  // namespace corvid
