/*
 * Carries bytes both ways between a side that may block, in `write` and `read`, and one that
 * doesn't wait for room or data, with `take` and `put`. One mutex guards both buffers. `changed_`
 * wakes the blocked side, `wake_` calls the other, after the lock is released so that it may come
 * straight back. `end` stops the waiting; `finish` and `abort` settle how the output ended.
 */
#include "http/duplex.h"

#include <utility>

namespace corvid::http {

bool Duplex::write(std::initializer_list<std::string_view> parts, const CancelToken& cancel) {
  std::unique_lock lock(mutex_);
  // Room is checked before adding, so one write may pass `capacity`.
  const auto ready = [&] { return ended_ || outgoing_.size() < capacity; };
  if ((!ready() && !changed_.wait(lock, cancel.stop_token(), ready)) || ended_) {
    cut_short_ = true;
    return false;
  }
  add(std::move(lock), parts);
  return true;
}

void Duplex::push(std::initializer_list<std::string_view> parts) {
  add(std::unique_lock(mutex_), parts);
}

void Duplex::add(std::unique_lock<std::mutex> lock, std::initializer_list<std::string_view> parts) {
  for (const std::string_view part : parts) outgoing_ += part;
  // One wake is enough until `take` finds nothing, so the taker has to go on until it returns
  // false.
  const bool known = std::exchange(taking_, true);
  lock.unlock();
  if (!known) wake_();
}

std::string Duplex::read(const CancelToken& cancel) {
  std::unique_lock lock(mutex_);
  const auto ready = [&] { return ended_ || !incoming_.empty(); };
  // Empty when cancelled, or when ended with nothing left.
  if (!ready() && !changed_.wait(lock, cancel.stop_token(), ready)) return {};
  std::string bytes = std::exchange(incoming_, {});
  const bool was_full = std::exchange(incoming_full_, false);
  lock.unlock();
  if (was_full) wake_();
  return bytes;
}

void Duplex::finish() {
  {
    std::lock_guard lock(mutex_);
    finished_ = true;
  }
  wake_();
}

void Duplex::abort() {
  {
    std::lock_guard lock(mutex_);
    // Marked before `finish`, or `state` could briefly report a finished output.
    cut_short_ = true;
  }
  finish();
}

bool Duplex::take(std::string& bytes) {
  std::lock_guard lock(mutex_);
  bytes.clear();
  std::swap(bytes, outgoing_);
  taking_ = !bytes.empty();
  if (bytes.size() >= capacity) changed_.notify_all();
  return taking_;
}

void Duplex::put(std::string_view bytes) {
  std::lock_guard lock(mutex_);
  incoming_ += bytes;
  incoming_full_ = incoming_.size() >= capacity;
  changed_.notify_all();
}

bool Duplex::full() const {
  std::lock_guard lock(mutex_);
  return incoming_full_;
}

void Duplex::end() {
  std::lock_guard lock(mutex_);
  ended_ = true;
  changed_.notify_all();
}

Duplex::State Duplex::state() const {
  std::lock_guard lock(mutex_);
  if (!finished_) return State::open;
  return cut_short_ ? State::cut_short : State::finished;
}

}  // namespace corvid::http
