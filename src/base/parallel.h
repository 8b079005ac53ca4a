// One job for many items, on several threads at a time.
#pragma once

#include <algorithm>
#include <atomic>
#include <functional>

#include "base/task.h"

namespace corvid {

/// As below, with a worker for each thread, which may hold what can be used again: `make_worker()(item)`.
template <class MakeWorker>
void share_out(size_t count, MakeWorker&& make_worker, size_t threads = 8) {
  std::atomic<size_t> next = 0;
  std::atomic<size_t> started = 1;
  std::function<void()> take_items;
  TaskGroup helpers;
  take_items = [&] {
    // Each thread starts the next one first: none waits until all are there. Without it, the others do more.
    if (next + 1 < count && started++ < threads) (void)helpers.start("parallel work", take_items);
    auto&& work = make_worker();
    for (size_t item = next++; item < count; item = next++) work(item);
  };
  take_items();
  helpers.wait();
}

/// Calls `work(0)` to `work(count - 1)`, each once and roughly in this order, and returns when all are
/// done. Few items cost no thread.
template <class Work>
void for_each_in_parallel(size_t count, Work&& work, size_t threads = 8) {
  share_out(count, [&]() -> auto& { return work; }, threads);
}

}  // namespace corvid
