/*
 * Hands a response from the client's thread to its caller through one mutex and one condition
 * variable. put_head, put_body and finish store what has come and wake the caller, who waits in
 * wait_for_head, await_body or take_body. After finish the waiting bytes can still be taken, while
 * drop makes take_body fail at once.
 */
#include "http/arrival.h"

namespace corvid::http {
namespace {

// A caller that falls this far behind stops the sender.
constexpr size_t backlog_limit = 256 << 10;

}  // namespace

void Arrival::put_head(int status, Headers headers) {
  {
    std::lock_guard lock(mutex_);
    status_ = status;
    headers_ = std::move(headers);
  }
  changed_.notify_one();
}

bool Arrival::put_body(std::string_view bytes) {
  {
    std::lock_guard lock(mutex_);
    // Compared before the bytes are added, so one piece may go past the limit: with 262143 bytes
    // waiting, a piece of 16384 is still taken whole.
    full_ = body_.size() >= backlog_limit;
    if (full_) return false;
    body_ += bytes;
  }
  changed_.notify_one();
  return true;
}

void Arrival::finish(std::optional<Error> error) {
  {
    std::lock_guard lock(mutex_);
    finished_ = true;
    if (!error_) error_ = std::move(error);
  }
  changed_.notify_one();
}

bool Arrival::dropped() const {
  std::lock_guard lock(mutex_);
  return dropped_;
}

/// Waits until there is something to tell, and fails when the request was dropped or is late.
template <class Ready>
Result<> Arrival::wait(Lock& lock, Deadline deadline, std::string_view awaited, Ready ready) {
  const auto settled = [&] { return dropped_ || finished_ || ready(); };
  if (!deadline) {
    changed_.wait(lock, settled);
  } else if (!changed_.wait_until(lock, *deadline, settled)) {
    // drop locks the same mutex. Another drop may get in between, so the error returned below is
    // the one that came first.
    lock.unlock();
    drop({fmt::format("timed out waiting for {}", awaited), ErrorKind::timed_out});
    lock.lock();
  }
  if (dropped_) return std::unexpected(*error_);
  return {};
}

Result<> Arrival::wait_for_head(Deadline deadline) {
  Lock lock(mutex_);
  const auto ready = [this] { return status_ != 0; };
  TRY(wait(lock, deadline, "the server's answer", ready));
  if (!ready()) return std::unexpected(*error_);
  return {};
}

bool Arrival::await_body(std::chrono::steady_clock::time_point time) {
  Lock lock(mutex_);
  return changed_.wait_until(lock, time, [this] { return dropped_ || finished_ || !body_.empty(); });
}

Result<std::string> Arrival::take_body(Deadline deadline) {
  Lock lock(mutex_);
  TRY(wait(lock, deadline, "the rest of the server's answer", [this] { return !body_.empty(); }));
  std::string bytes = std::exchange(body_, {});
  // Bytes that arrived before a failure are handed out first; the next call reports it.
  if (bytes.empty() && error_) return std::unexpected(*error_);
  const bool was_full = std::exchange(full_, false);
  lock.unlock();
  // Called unlocked, because attend_ may lead back to finish, which takes the mutex.
  if (was_full) attend_();
  return bytes;
}

void Arrival::drop(Error reason) {
  {
    std::lock_guard lock(mutex_);
    if (dropped_) return;
    dropped_ = true;
    error_ = std::move(reason);
    // finish has already released whoever waits, and the client has nothing left to stop.
    if (finished_) return;
  }
  changed_.notify_one();
  attend_();
}

}  // namespace corvid::http
