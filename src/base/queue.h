// Queues between threads: bounded, one value once, and a broadcast that tells a slow reader
// how much it missed. Every wait ends when the caller's token fires.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <variant>

#include "base/cancel.h"

namespace corvid {

/// Any number of writers and readers. To wait for several things at once, send them all here.
template <class T>
class Queue {
 public:
  explicit Queue(size_t capacity = SIZE_MAX) : capacity_(capacity) {}

  /// Waits while the queue is full. False when it is closed or the token fired.
  bool push(T value, const CancelToken& cancel = CancelToken::none()) {
    std::unique_lock lock(mutex_);
    auto ready = [&] { return closed_ || items_.size() < capacity_; };
    if (!ready() && !changed_.wait(lock, cancel.stop_token(), ready)) return false;
    if (closed_) return false;
    items_.push_back(std::move(value));
    changed_.notify_all();
    return true;
  }

  /// False when the queue is full or closed; the value is left untouched then.
  bool try_push(T& value) {
    std::lock_guard lock(mutex_);
    if (closed_ || items_.size() >= capacity_) return false;
    items_.push_back(std::move(value));
    changed_.notify_all();
    return true;
  }

  /// The next value; nothing when the queue is closed and empty, or the token fired.
  std::optional<T> pop(const CancelToken& cancel = CancelToken::none()) {
    std::unique_lock lock(mutex_);
    auto ready = [&] { return closed_ || !items_.empty(); };
    if (!ready() && !changed_.wait(lock, cancel.stop_token(), ready)) return std::nullopt;
    return take();
  }

  /// As pop, but gives up after `timeout`.
  std::optional<T> pop_for(std::chrono::nanoseconds timeout,
                           const CancelToken& cancel = CancelToken::none()) {
    std::unique_lock lock(mutex_);
    auto ready = [&] { return closed_ || !items_.empty(); };
    if (!ready() && !changed_.wait_for(lock, cancel.stop_token(), timeout, ready)) return std::nullopt;
    return take();
  }

  /// What is queued can still be read; nothing more gets in.
  void close() {
    std::lock_guard lock(mutex_);
    closed_ = true;
    changed_.notify_all();
  }

  bool closed() const {
    std::lock_guard lock(mutex_);
    return closed_;
  }
  size_t size() const {
    std::lock_guard lock(mutex_);
    return items_.size();
  }

 private:
  std::optional<T> take() {
    if (items_.empty()) return std::nullopt;
    std::optional<T> value(std::move(items_.front()));
    items_.pop_front();
    changed_.notify_all();
    return value;
  }

  mutable std::mutex mutex_;
  std::condition_variable_any changed_;
  std::deque<T> items_;
  const size_t capacity_;
  bool closed_ = false;
};

/// One value, given once: the answer to a question asked of another thread. Copies share it.
template <class T>
class OneShot {
 public:
  OneShot() : queue_(std::make_shared<Queue<T>>(1)) {}

  /// False when a value was given before.
  bool set(T value) const {
    const bool first = queue_->try_push(value);
    queue_->close();
    return first;
  }
  /// Tells the waiting side that no value will come.
  void abandon() const { queue_->close(); }

  /// The value, taken by the first who waits; nothing when abandoned or cancelled.
  std::optional<T> wait(const CancelToken& cancel = CancelToken::none()) const { return queue_->pop(cancel); }
  std::optional<T> wait_for(std::chrono::nanoseconds timeout,
                            const CancelToken& cancel = CancelToken::none()) const {
    return queue_->pop_for(timeout, cancel);
  }
  /// Copies of one are equal.
  bool operator==(const OneShot&) const = default;

 private:
  std::shared_ptr<Queue<T>> queue_;
};

/// Every reader gets every value sent after it subscribed. Senders never wait: a reader that
/// falls behind by more than the capacity is told how many values it missed.
template <class T>
class Broadcast {
  struct Shared;

 public:
  struct Missed {
    uint64_t count;
  };
  using Item = std::variant<T, Missed>;

  class Reader {
   public:
    /// The next value or what was missed; nothing when the broadcast has closed or the token fired.
    std::optional<Item> next(const CancelToken& cancel = CancelToken::none()) {
      std::unique_lock lock(shared_->mutex);
      if (!ready() && !shared_->changed.wait(lock, cancel.stop_token(), [&] { return ready(); }))
        return std::nullopt;
      return take();
    }

    /// As next, but gives up after `timeout`.
    std::optional<Item> next_for(std::chrono::nanoseconds timeout,
                                 const CancelToken& cancel = CancelToken::none()) {
      std::unique_lock lock(shared_->mutex);
      if (!ready() && !shared_->changed.wait_for(lock, cancel.stop_token(), timeout, [&] { return ready(); }))
        return std::nullopt;
      return take();
    }

   private:
    friend class Broadcast;
    Reader(std::shared_ptr<Shared> shared, uint64_t position)
        : shared_(std::move(shared)), position_(position) {}

    // With the lock held.
    bool ready() const { return shared_->closed || position_ < shared_->end(); }
    std::optional<Item> take() {
      if (position_ < shared_->first) {
        const uint64_t missed = shared_->first - position_;
        position_ = shared_->first;
        return Item(Missed{missed});
      }
      if (position_ == shared_->end()) return std::nullopt;
      return Item(shared_->items[position_++ - shared_->first]);
    }

    std::shared_ptr<Shared> shared_;
    uint64_t position_;
  };

  explicit Broadcast(size_t capacity) : shared_(std::make_shared<Shared>()) { shared_->capacity = capacity; }
  ~Broadcast() { close(); }
  Broadcast(const Broadcast&) = delete;
  Broadcast& operator=(const Broadcast&) = delete;

  void send(T value) {
    std::lock_guard lock(shared_->mutex);
    if (shared_->closed) return;
    while (shared_->items.size() >= shared_->capacity) {
      shared_->items.pop_front();
      ++shared_->first;
    }
    shared_->items.push_back(std::move(value));
    shared_->changed.notify_all();
  }

  Reader subscribe() const {
    std::lock_guard lock(shared_->mutex);
    return Reader(shared_, shared_->end());
  }

  /// Counts from the next value on.
  void set_capacity(size_t capacity) {
    std::lock_guard lock(shared_->mutex);
    shared_->capacity = capacity;
  }

  /// Readers still get what was sent before.
  void close() {
    std::lock_guard lock(shared_->mutex);
    shared_->closed = true;
    shared_->changed.notify_all();
  }

 private:
  struct Shared {
    std::mutex mutex;
    std::condition_variable_any changed;
    std::deque<T> items;
    uint64_t first = 0;  // number of the oldest item kept
    size_t capacity = 0;
    bool closed = false;
    uint64_t end() const { return first + items.size(); }
  };
  std::shared_ptr<Shared> shared_;
};

}  // namespace corvid
