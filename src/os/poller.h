// Waits until one of many descriptors is ready, at a cost that doesn't grow with their number.
#pragma once

#include <chrono>
#include <optional>
#include <vector>

#include "os/descriptor.h"

namespace corvid {

/// Belongs to one thread; only `wake` may be called from others.
class Poller {
 public:
  struct Ready {
    int descriptor;
    bool readable;
    bool writable;
    bool failed;
  };

  Poller();

  /// Replaces what was watched of that descriptor.
  void watch(int descriptor, bool readable, bool writable);
  /// Call it before the descriptor is closed.
  void forget(int descriptor);

  /// What is ready; nothing when the time was over or `wake` was called. Without a time it waits
  /// for ever. The list is valid until the next call.
  const std::vector<Ready>& wait(std::optional<std::chrono::steady_clock::time_point> until);
  /// Ends the present wait, or else the next one.
  void wake();

 private:
  const Descriptor epoll_;
  const Descriptor wake_event_;
  std::vector<Ready> ready_;
};

}  // namespace corvid
