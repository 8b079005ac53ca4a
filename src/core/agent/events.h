// What happens in an agent session, on its way to whoever watches it.
#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <optional>

#include "base/queue.h"
#include "base/task.h"
#include "core/agent/ongoing_events.h"

namespace corvid {

/// The events of one session, whichever backend it has just now: readers stay when a backend goes, and
/// hear "resync" when the next one comes. Keeps the newest for slow readers. Any thread may call.
class SessionEvents {
 public:
  using Reader = Broadcast<SharedSessionEvent>::Reader;

  /// Once a reply is longer than 4 KiB, pieces of one block that come within 50 ms leave as one event, and
  /// beyond 32 KiB within a time that grows with it: each event shows the whole reply so far, and its cost
  /// must not grow with the square of its length.
  void publish(SessionEvent event);

  struct Subscription {
    Reader reader;
    OngoingEvents ongoing;  // as things stand before the reader's first event
    CancelToken over;       // fires when the backend of that time publishes nothing more
  };
  Subscription subscribe();

  /// A backend begins to publish here. `room` is how many events are kept.
  void begin_backend(size_t room = usual_room);
  void set_room(size_t events) { channel_.set_capacity(events); }
  /// It has published its last event.
  void end_backend();

  /// The number of the run under way, or of the next one. It also stands in "agent_start".
  uint64_t run();

  /// Pages read the agent's state again.
  void tell_change();

  /// What its agent would get now in place of its tools and instructions; nothing when it has that. False
  /// when this is no news.
  bool offer_equipment(std::optional<std::string> newer);
  /// Since when there is such; nothing while its agent has what there is.
  std::optional<std::chrono::steady_clock::time_point> outdated_at();

 private:
  static constexpr size_t usual_room = 512;

  void hold_back(MessageUpdateEvent update, std::chrono::milliseconds wait);
  void send(SessionEvent event);
  void send_waiting();

  Broadcast<SharedSessionEvent> channel_{usual_room};
  std::mutex mutex_;  // keeps the events in order, so it is held while they are sent
  OngoingEvents ongoing_;
  CancelToken backend_over_;
  std::optional<std::string> newer_equipment_;
  std::chrono::steady_clock::time_point equipment_changed_at_;
  std::optional<MessageUpdateEvent> waiting_;
  bool leaves_soon_ = false;  // a task sends what waits
  bool had_backend_ = false;
  uint64_t run_ = 1;
  TaskGroup tasks_;
};

}  // namespace corvid
