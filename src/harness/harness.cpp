/*
 * Lets one operation at a time work on a conversation, and has callers wait for it, abort it or
 * shut everything down. begin_operation fills active_ and hands out an Operation, whose end()
 * empties it and wakes those who wait on changed_. Two locks take part: the admission lock orders
 * beginnings, and mutex_ guards the state for short moments; where both are needed, admission
 * comes first. Each operation's token descends from root_, so close() reaches it too.
 */
#include "harness/harness.h"

#include "base/log.h"
#include "base/time.h"
#include "harness/error.h"

namespace corvid {

AgentHarness::AgentHarness(SessionHandle session, HarnessSettings settings, MessageQueues queues,
                           HarnessSinks sinks, std::optional<ResumeMarker> interrupted_run)
    : session_(std::move(session)),
      sinks_(std::move(sinks)),
      queues_(std::move(queues)),
      settings_(std::move(settings)),
      interrupted_run_(std::move(interrupted_run)) {}

Result<> AgentHarness::require_open() const {
  std::lock_guard lock(mutex_);
  if (closed_) return harness_closed_error();
  return {};
}

Result<HarnessSettings> AgentHarness::settings() const {
  std::lock_guard lock(mutex_);
  if (closed_) return harness_closed_error();
  return settings_;
}

Result<> AgentHarness::change_settings(const std::function<void(HarnessSettings&)>& change) {
  // `change` runs with mutex_ held, which can't be taken twice: it must not call settings(),
  // abort() or anything else here that locks it.
  std::lock_guard lock(mutex_);
  if (closed_) return harness_closed_error();
  change(settings_);
  return {};
}

void AgentHarness::Operation::end() {
  // The exchange lets this run twice: after an early end(), or for an Operation that was moved
  // from, harness_ is null and the destructor does nothing. Otherwise a late destructor could
  // clear the operation that came next.
  AgentHarness* harness = std::exchange(harness_, nullptr);
  if (!harness) return;
  std::lock_guard lock(harness->mutex_);
  harness->active_.reset();
  // Notified under the lock: once it is free, the harness may be gone.
  harness->changed_.notify_all();
}

Result<AgentHarness::Operation> AgentHarness::begin_operation(OperationKind kind, const Lock& /*held*/) {
  std::lock_guard lock(mutex_);
  if (closed_) return harness_closed_error();
  if (active_) return lane_busy_error(active_->kind);
  active_ = {session_->next_id(), kind, root_.child()};
  return Operation(*this, *active_);
}

Result<AgentHarness::Operation> AgentHarness::begin_run() {
  while (true) {
    // Waits without the admission lock, so that a long compaction doesn't keep out those who need
    // it. `continue` gives the lock up again before the next wait.
    wait_for_compaction();
    const Lock held = lock_admission();
    if (active_operation() == OperationKind::compaction) continue;  // another one has begun meanwhile
    return begin_operation(OperationKind::run, held);
  }
}

void AgentHarness::wait_for_compaction() const {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return closed_ || !active_ || active_->kind != OperationKind::compaction; });
}

std::optional<OperationKind> AgentHarness::active_operation() const {
  std::lock_guard lock(mutex_);
  return active_ ? std::optional(active_->kind) : std::nullopt;
}

Result<std::string> AgentHarness::abort(const std::optional<std::string>& operation_id) {
  std::unique_lock lock(mutex_);
  if (closed_) return harness_closed_error();
  // Without an id, whatever is active is meant. A stale id doesn't touch the operation that has
  // followed since.
  if (!active_ || (operation_id && *operation_id != active_->id))
    return fail(ErrorKind::not_found, "No active run to abort");
  // A copy, because the operation may end and reset active_ as soon as the lock is free.
  const Operation::Active aborted = *active_;
  lock.unlock();  // the token runs callbacks
  aborted.token.cancel();
  return aborted.id;
}

Result<> AgentHarness::wait_until_idle() const {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return closed_ || !active_; });
  if (closed_) return harness_closed_error();
  return {};
}

void AgentHarness::close() {
  {
    std::lock_guard lock(mutex_);
    // Set before the cancel, so that nothing new can begin while the active operation winds down.
    closed_ = true;
    changed_.notify_all();
  }
  root_.cancel();
  {
    std::unique_lock lock(mutex_);
    // Whoever holds the Operation must not call close(), or this would wait for itself.
    changed_.wait(lock, [&] { return !active_; });
  }
  lock_admission();  // whoever got in before has written by then
}

std::optional<ResumeMarker> AgentHarness::take_interrupted_run() {
  std::lock_guard lock(mutex_);
  return std::exchange(interrupted_run_, std::nullopt);
}

bool AgentHarness::has_interrupted_run() const {
  std::lock_guard lock(mutex_);
  return interrupted_run_.has_value();
}

void AgentHarness::prepare_run(const CancelToken& cancel) const {
  if (sinks_.prepare_run) sinks_.prepare_run(cancel);
}

void AgentHarness::notify(const HarnessNotice& notice) const {
  if (sinks_.notices) sinks_.notices(notice);
}

void AgentHarness::emit(const AgentEvent& event) const {
  if (sinks_.events) sinks_.events(event);
}

void AgentHarness::announce(const std::vector<SharedMessage>& messages) const {
  for (const SharedMessage& message : messages) {
    emit(MessageStartEvent{message});
    emit(MessageEndEvent{message});
  }
}

void AgentHarness::warn(HarnessWarning warning) {
  constexpr size_t most = 16;
  log_warn("corvid_harness::agent_harness", warning.message,
           {{"session", session_->session_id()}, {"subject", warning.subject}});
  warning.at_ms = now_ms();
  warnings_.with([&](auto& warnings) {
    // The oldest stay: a 17th is dropped here, until take_warnings makes room again.
    if (warnings.size() < most) warnings.push_back(std::move(warning));
  });
}

std::vector<HarnessWarning> AgentHarness::take_warnings() {
  return warnings_.with([](auto& warnings) { return std::exchange(warnings, {}); });
}

}  // namespace corvid
