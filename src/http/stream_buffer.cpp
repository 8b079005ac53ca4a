#include "http/stream_buffer.h"

#include <utility>

namespace corvid::http {

bool StreamBuffer::write(std::initializer_list<std::string_view> parts) {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return ended_ || outgoing_.size() < capacity; });
  if (ended_) {
    cut_short_ = true;
    return false;
  }
  for (const std::string_view part : parts) outgoing_ += part;
  const bool known = std::exchange(taking_, true);
  lock.unlock();
  if (!known) wake_();
  return true;
}

void StreamBuffer::finish() {
  {
    std::lock_guard lock(mutex_);
    finished_ = true;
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
