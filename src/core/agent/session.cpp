/*
 * Starts and ends the one agent of a session. Whoever does either holds transition_ meanwhile,
 * while state_ is locked only for short looks, so others can ask for the agent or the mark even
 * during a slow start.
 */
#include "core/agent/session.h"

#include "harness/error.h"

namespace corvid {

Result<std::shared_ptr<NativeBackend>> AgentSession::backend(const std::optional<Model>& preferred) {
  if (auto backend = running_backend()) return backend;
  const std::lock_guard lock(transition_);
  // Another thread may have started it while this one waited for the lock.
  if (auto backend = running_backend()) return backend;
  if (closed()) return harness_closed_error();
  std::shared_ptr<NativeBackend> backend = TRY(NativeBackend::start(place_, around_, preferred, closing_));
  // close() may have set the mark during the start; then the new agent isn't kept.
  const bool closed = state_.with([&](State& state) {
    if (!state.closed) state.backend = backend;
    return state.closed;
  });
  if (closed) return harness_closed_error();
  return backend;
}

std::shared_ptr<NativeBackend> AgentSession::running_backend() const {
  return state_.with([](const State& state) { return state.backend; });
}

bool AgentSession::running() const {
  const auto backend = running_backend();
  return backend && backend->busy();
}

void AgentSession::touch() {
  state_.with([](State& state) { state.last_used = std::chrono::steady_clock::now(); });
}

std::chrono::nanoseconds AgentSession::idle_time() const {
  return std::chrono::steady_clock::now() - state_.with([](const State& state) { return state.last_used; });
}

void AgentSession::close() {
  state_.with([](State& state) { state.closed = true; });
  // Before the lock, since a start under way holds it and gets this token to end early.
  closing_.cancel();
  const std::lock_guard lock(transition_);
  if (const auto backend = running_backend()) backend->close();
}

bool AgentSession::closed() const {
  return state_.with([](const State& state) { return state.closed; });
}

}  // namespace corvid
