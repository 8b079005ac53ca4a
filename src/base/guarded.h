// Data that can only be reached under its lock.
#pragma once

#include <mutex>
#include <utility>

namespace corvid {

/// `jobs_.with([](Jobs& jobs) { ... });` Return values, never references into the data.
/// Do no I/O and call no callback inside.
template <class T>
class Guarded {
 public:
  template <class... Args>
  explicit Guarded(Args&&... args) : value_(std::forward<Args>(args)...) {}

  template <class Function>
  auto with(Function&& function) {
    std::lock_guard lock(mutex_);
    return std::forward<Function>(function)(value_);
  }
  template <class Function>
  auto with(Function&& function) const {
    std::lock_guard lock(mutex_);
    return std::forward<Function>(function)(std::as_const(value_));
  }

 private:
  mutable std::mutex mutex_;
  T value_;
};

}  // namespace corvid
