#include "base/task.h"

#include <pthread.h>

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

#include "base/log.h"

namespace corvid {
namespace {

// Threads that have nothing to do wait here for their next task. The pool is never destroyed:
// idle threads hold nothing, and every task has been joined by its group.
class ThreadPool {
 public:
  static ThreadPool& instance() {
    static ThreadPool* pool = new ThreadPool;
    return *pool;
  }

  void run(std::move_only_function<void()> work) {
    {
      std::lock_guard lock(mutex_);
      work_.push_back(std::move(work));
      if (idle_ >= work_.size()) return wake_.notify_one();
    }
    std::thread([this] { serve(); }).detach();
  }

 private:
  static constexpr auto keep_idle = std::chrono::seconds(10);

  void serve() {
    std::unique_lock lock(mutex_);
    while (true) {
      ++idle_;
      const bool found = wake_.wait_for(lock, keep_idle, [this] { return !work_.empty(); });
      --idle_;
      if (!found) return;
      auto work = std::move(work_.front());
      work_.pop_front();
      lock.unlock();
      work();
      work = nullptr;
      lock.lock();
    }
  }

  std::mutex mutex_;
  std::condition_variable wake_;
  std::deque<std::move_only_function<void()>> work_;
  size_t idle_ = 0;
};

}  // namespace

struct TaskGroup::State {
  std::mutex mutex;
  std::condition_variable finished;
  size_t running = 0;
};

TaskGroup::TaskGroup(const CancelToken& parent) : token_(parent.child()), state_(std::make_shared<State>()) {}

TaskGroup::~TaskGroup() {
  cancel();
  wait();
}

void TaskGroup::start(const char* name, std::move_only_function<void()> task) {
  {
    std::lock_guard lock(state_->mutex);
    ++state_->running;
  }
  ThreadPool::instance().run([state = state_, name, task = std::move(task)]() mutable {
    pthread_setname_np(pthread_self(), name);
    try {
      task();
    } catch (const std::exception& error) {
      log_error("corvid::task", "A task ended by an exception", {{"task", name}, {"error", error.what()}});
    } catch (...) {
      log_error("corvid::task", "A task ended by an unknown exception", {{"task", name}});
    }
    task = nullptr;  // what the task owns dies before anyone who waits for it goes on
    std::lock_guard lock(state->mutex);
    if (--state->running == 0) state->finished.notify_all();
  });
}

void TaskGroup::wait() {
  std::unique_lock lock(state_->mutex);
  state_->finished.wait(lock, [this] { return state_->running == 0; });
}

bool TaskGroup::wait_for(std::chrono::nanoseconds timeout) {
  std::unique_lock lock(state_->mutex);
  return state_->finished.wait_for(lock, timeout, [this] { return state_->running == 0; });
}

void TaskGroup::leave_behind() {
  cancel();
  state_ = std::make_shared<State>();
}

size_t TaskGroup::running() const {
  std::lock_guard lock(state_->mutex);
  return state_->running;
}

}  // namespace corvid
