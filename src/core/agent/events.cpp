/*
 * Passes a session's events to its readers in order, and holds back pieces of longer replies so
 * that several can leave as one. An event enters through publish and either waits in `waiting_` or
 * goes straight to send, which updates the ongoing events and the channel together. hold_back,
 * send and send_waiting expect their caller to hold the mutex. Whatever waits is sent before any
 * other event and before a backend begins or ends, which keeps the order.
 */
#include "core/agent/events.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;

constexpr size_t small_reply = 4 << 10, large_reply = 12 << 10;

bool is_piece(const AssistantMessageEvent& event) {
  using enum AssistantEventKind;
  return event.kind == text_delta || event.kind == thinking_delta || event.kind == toolcall_delta;
}

// The longer a reply, the more each event costs. Up to half a second, people see the text move.
std::chrono::milliseconds longest_wait(size_t reply) {
  // Up to 12 KiB the result is 50 ms, 60 KiB give 250 ms, and from 120 KiB on it stays at 500 ms.
  return std::chrono::milliseconds(std::clamp<size_t>(50 * reply / large_reply, 50, 500));
}

}  // namespace

void SessionEvents::publish(SessionEvent event) {
  const std::lock_guard lock(mutex_);
  auto* agent_event = std::get_if<AgentEvent>(&event);
  auto* update = agent_event ? std::get_if<MessageUpdateEvent>(agent_event) : nullptr;
  // A piece that carries no message has no size to go by and leaves at once, like those of short
  // replies.
  if (update && is_piece(update->event) && update->event.message)
    if (const size_t size = estimate_text_bytes(update->event.message->content); size >= small_reply)
      return hold_back(std::move(*update), longest_wait(size));
  send_waiting();
  send(std::move(event));
}

SessionEvents::Subscription SessionEvents::subscribe() {
  const std::lock_guard lock(mutex_);
  // Taken together under the lock that send runs under, so no event falls between the ongoing ones
  // and the reader's first, and none is in both.
  return {channel_.subscribe(), ongoing_, backend_over_};
}

void SessionEvents::begin_backend(size_t room) {
  const std::lock_guard lock(mutex_);
  channel_.set_capacity(room);
  // What still waits comes from the former backend, so it has to leave before the ongoing events
  // are cleared. The run number is not reset and counts on across backends.
  send_waiting();
  ongoing_ = {};
  backend_over_ = CancelToken();
  newer_equipment_.reset();
  if (std::exchange(had_backend_, true)) send(SharedJson(Json{{"type", "resync"}, {"reason", "lagged"}}));
}

void SessionEvents::end_backend() {
  std::unique_lock lock(mutex_);
  send_waiting();
  // A copy, because the next backend may put its own token here as soon as the lock is free, and
  // that one must not be cancelled.
  const CancelToken over = backend_over_;
  lock.unlock();  // the token has callbacks
  over.cancel();
}

uint64_t SessionEvents::run() {
  const std::lock_guard lock(mutex_);
  return run_;
}

void SessionEvents::tell_change() {
  publish(SharedJson(Json{{"type", "resync"}, {"reason", "changed"}}));
}

bool SessionEvents::offer_equipment(std::optional<std::string> newer) {
  const std::lock_guard lock(mutex_);
  // The same offer again keeps its first time, so outdated_at() tells since when this news has
  // stood.
  if (newer == newer_equipment_) return false;
  newer_equipment_ = std::move(newer);
  equipment_changed_at_ = std::chrono::steady_clock::now();
  return true;
}

std::optional<std::chrono::steady_clock::time_point> SessionEvents::outdated_at() {
  const std::lock_guard lock(mutex_);
  return newer_equipment_ ? std::optional(equipment_changed_at_) : std::nullopt;
}

void SessionEvents::hold_back(MessageUpdateEvent update, std::chrono::milliseconds wait) {
  if (waiting_ && waiting_->event.kind == update.event.kind &&
      waiting_->event.content_index == update.event.content_index) {
    // The texts add up, while the newer message replaces the older since it already holds the
    // whole reply: "Hel" and "lo" leave as one piece "Hello". No new task starts, so later pieces
    // do not prolong the wait.
    waiting_->event.text += update.event.text;
    waiting_->event.message = std::move(update.event.message);
    return;
  }
  send_waiting();
  waiting_ = std::move(update);
  // What waits now may be another piece than the one that the task was started for. It then leaves early.
  if (leaves_soon_) return;
  // The task needs the mutex that the caller of this function holds, so it cannot clear
  // `leaves_soon_` before that is set below.
  const auto held = tasks_.start("held event", [this, wait] {
    tasks_.token().sleep_for(wait);
    const std::lock_guard lock(mutex_);
    leaves_soon_ = false;
    send_waiting();
  });
  leaves_soon_ = held.has_value();
  if (!held) send_waiting();
}

void SessionEvents::send(SessionEvent event) {
  // Counted before the event goes out, so whoever reacts to "prompt_done" by asking run() gets the
  // number of the next run. The first run has number 1.
  if (event.type() == "prompt_done") ++run_;
  if (event.type() == "agent_start") {
    Json numbered = event.to_json();
    numbered.get_object()["run"] = run_;
    event = SharedJson(std::move(numbered));
  }
  const auto shared = std::make_shared<const SessionEvent>(std::move(event));
  ongoing_.take(shared);
  channel_.send(shared);
}

void SessionEvents::send_waiting() {
  if (!waiting_) return;
  send(AgentEvent(*std::exchange(waiting_, std::nullopt)));
}

}  // namespace corvid
