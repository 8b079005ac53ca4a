// Work that several threads do ahead of the one who takes its results in order.
#pragma once

#include <condition_variable>
#include <deque>
#include <exception>
#include <functional>
#include <mutex>
#include <optional>

#include "base/task.h"

namespace corvid {

struct OrderedWorkOptions {
  const char* name;  // a literal, for thread lists
  size_t ahead;      // so many results at most wait to be taken
  size_t threads = 8;
};

/// One thread adds items and takes results. The destructor cancels what is under way and waits for it.
template <class Item, class Result>
class OrderedWork {
 public:
  /// Gets a token that fires with `cancel` and when nobody wants the results any more.
  using Work = std::function<Result(const Item&, const CancelToken&)>;

  OrderedWork(const OrderedWorkOptions& options, Work work, const CancelToken& cancel)
      : options_(options), work_(std::move(work)), threads_(cancel) {}
  ~OrderedWork() {
    std::lock_guard lock(mutex_);
    stopping_ = true;
    changed_.notify_all();
    available_.notify_all();
  }

  void add(Item item) {
    std::lock_guard lock(mutex_);
    jobs_.emplace_back(std::move(item));
    if (jobs_.size() - begun_ <= idle_ || running_ == options_.threads) {
      available_.notify_one();
    } else if (threads_.start(options_.name, [this] { work(); })) {
      ++running_;
    }
  }

  /// Of how many items the results weren't taken yet.
  size_t size() const {
    std::lock_guard lock(mutex_);
    return jobs_.size();
  }

  /// The result of the first of them; nothing when there is none or `cancel` has fired. Throws what its
  /// work has thrown.
  std::optional<Result> next() {
    std::unique_lock lock(mutex_);
    if (jobs_.empty() || threads_.token().cancelled()) return std::nullopt;
    Job& job = jobs_.front();
    awaited_ = &job.item;
    changed_.notify_all();
    if (running_ == 0) work_on_next(lock);  // the system has no thread left
    changed_.wait(lock, [&] { return job.done; });
    awaited_ = nullptr;
    const std::exception_ptr error = job.error;
    std::optional<Result> result = std::move(job.result);
    jobs_.pop_front();
    --begun_;
    available_.notify_one();
    if (error) std::rethrow_exception(error);
    return result;
  }

  /// For the work on an item: waits until all results before its own were taken and dealt with, or
  /// nobody wants any more.
  void await_turn(const Item& item) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return stopping_ || awaited_ == &item; });
  }

 private:
  struct Job {
    explicit Job(Item item) : item(std::move(item)) {}
    const Item item;
    std::optional<Result> result;
    std::exception_ptr error;
    bool done = false;
  };

  void work() {
    std::unique_lock lock(mutex_);
    while (true) {
      ++idle_;
      available_.wait(lock, [&] { return stopping_ || begun_ < std::min(jobs_.size(), options_.ahead); });
      --idle_;
      if (stopping_) return;
      work_on_next(lock);
    }
  }

  void work_on_next(std::unique_lock<std::mutex>& lock) {
    Job& job = jobs_[begun_++];  // stays where it is while others come and go at the ends
    lock.unlock();
    try {
      job.result.emplace(work_(job.item, threads_.token()));
    } catch (...) {
      job.error = std::current_exception();
    }
    lock.lock();
    job.done = true;
    if (awaited_ == &job.item) changed_.notify_all();
  }

  const OrderedWorkOptions options_;
  const Work work_;
  mutable std::mutex mutex_;
  std::condition_variable available_;  // something to begin
  std::condition_variable changed_;    // a result, or whose turn it is
  std::deque<Job> jobs_;               // the first `begun_` are under way or done
  size_t begun_ = 0;
  size_t idle_ = 0;
  size_t running_ = 0;
  const Item* awaited_ = nullptr;
  bool stopping_ = false;
  TaskGroup threads_;
};

}  // namespace corvid
