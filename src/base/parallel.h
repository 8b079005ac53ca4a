// One job for many items, on several threads at a time.
#pragma once

#include <algorithm>
#include <atomic>

#include "base/task.h"

namespace corvid {

/// Calls `work(0)` to `work(count - 1)`, each once and roughly in this order, and returns when all are
/// done. Few items cost no thread.
template <class Work>
void for_each_in_parallel(size_t count, Work&& work, size_t threads = 8) {
  std::atomic<size_t> next = 0;
  const auto take_items = [&] {
    for (size_t item = next++; item < count; item = next++) work(item);
  };
  TaskGroup helpers;
  for (size_t i = 1; i < std::min(count, threads); i++) helpers.start("parallel work", take_items);
  take_items();
  helpers.wait();
}

}  // namespace corvid
