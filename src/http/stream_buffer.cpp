/*
 * Hands bytes from a writing handler to the connection through one string under a lock. `write`
 * appends and wakes the connection only if it doesn't yet know of bytes; `take` swaps the string
 * out and lets a waiting writer go on.
 */
#include "http/stream_buffer.h"

#include <fmt/format.h>

#include <utility>

namespace corvid::http {

bool StreamBuffer::write(std::string_view bytes) {
  if (bytes.empty()) return true;  // an empty chunk would end the body
  std::unique_lock lock(mutex_);
  // The size is tested before appending, so a single write may go beyond the capacity.
  changed_.wait(lock, [&] { return ended_ || outgoing_.size() < capacity; });
  if (ended_) {
    cut_short_ = true;
    return false;
  }
  if (chunked_) fmt::format_to(std::back_inserter(outgoing_), "{:x}\r\n", bytes.size());
  outgoing_ += bytes;
  if (chunked_) outgoing_ += "\r\n";
  const bool known = std::exchange(taking_, true);
  // `wake_` runs without the lock, so it could call `take` itself.
  lock.unlock();
  if (!known) wake_();
  return true;
}

void StreamBuffer::finish() {
  {
    std::lock_guard lock(mutex_);
    finished_ = true;
    if (chunked_ && !cut_short_) outgoing_ += "0\r\n\r\n";  // without it, the client notices
  }
  wake_();
}

void StreamBuffer::abort() {
  {
    std::lock_guard lock(mutex_);
    cut_short_ = true;
  }
  finish();
}

bool StreamBuffer::take(std::string& bytes) {
  std::lock_guard lock(mutex_);
  bytes.clear();
  std::swap(bytes, outgoing_);
  taking_ = !bytes.empty();
  // A writer waits only at a full buffer, so nobody needs waking below that.
  if (bytes.size() >= capacity) changed_.notify_all();
  return taking_;
}

void StreamBuffer::end() {
  std::lock_guard lock(mutex_);
  ended_ = true;
  changed_.notify_all();
}

StreamBuffer::State StreamBuffer::state() const {
  std::lock_guard lock(mutex_);
  if (!finished_) return State::open;
  return cut_short_ ? State::cut_short : State::finished;
}

}  // namespace corvid::http
