/*
 * Runs tasks on detached threads that are reused, and counts them per group. TaskGroup::start
 * wraps a task together with a Running, which holds the task's place in the group's count until
 * the pool thread destroys the wrapper. Waiters sleep until that count is zero. The count sits in
 * a shared State, so tasks left behind can still reach it after their group is gone. Cancelling
 * only fires the token: a task that ignores it keeps the destructor waiting.
 */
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

  Result<> run(std::move_only_function<void()> work) {
    std::lock_guard lock(mutex_);
    // Threads already woken for queued work still count as idle until they take it. With 2 idle
    // and 2 items queued nobody is free, so a third item needs a new thread.
    const bool someone_is_idle = idle_ > work_.size();
    // This comes before the push, so that a failure leaves nothing queued. The new thread can't
    // miss the work: it needs the mutex held here before it looks.
    if (!someone_is_idle) TRY(add_thread());
    work_.push_back(std::move(work));
    if (someone_is_idle) wake_.notify_one();
    return {};
  }

 private:
  static constexpr auto keep_idle = std::chrono::seconds(10);

  Result<> add_thread() {
    try {
      std::thread([this] { serve(); }).detach();
      return {};
    } catch (const std::system_error&) {
      return fail("The system has no thread left");
    }
  }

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
      // Destroying the work takes the group's mutex and wakes its waiters, so it happens before
      // the pool's lock is taken again.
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
  bool left_behind = false;
};

namespace {

std::atomic<size_t> tasks_left_behind = 0;

}  // namespace

TaskGroup::TaskGroup(const CancelToken& parent) : token_(parent.child()), state_(std::make_shared<State>()) {}

TaskGroup::~TaskGroup() {
  cancel();
  wait();
}

// One of the group's running tasks, for as long as it lives.
class TaskGroup::Running {
 public:
  explicit Running(std::shared_ptr<State> state) : state_(std::move(state)) {
    std::lock_guard lock(state_->mutex);
    ++state_->running;
    if (state_->left_behind) ++tasks_left_behind;
  }
  Running(Running&&) = default;
  ~Running() {
    // A Running that was moved from has no State; its place in the count went to the new one.
    if (!state_) return;
    std::lock_guard lock(state_->mutex);
    if (state_->left_behind) --tasks_left_behind;
    if (--state_->running == 0) state_->finished.notify_all();
  }

 private:
  std::shared_ptr<State> state_;
};

Result<> TaskGroup::start(const char* name, std::move_only_function<void()> task) {
  // Running is made before the pool gets the work, so wait also covers tasks that haven't begun.
  // If the pool refuses, the wrapper dies and the count drops again.
  auto started =
      ThreadPool::instance().run([running = Running(state_), name, task = std::move(task)]() mutable {
        // The system refuses names that are longer.
        pthread_setname_np(pthread_self(), std::string(name).substr(0, 15).c_str());
        try {
          task();
        } catch (const std::exception& error) {
          log_error("corvid_base::task", "A task ended by an exception",
                    {{"task", name}, {"error", error.what()}});
        } catch (...) {
          log_error("corvid_base::task", "A task ended by an unknown exception", {{"task", name}});
        }
        task = nullptr;  // what the task owns dies before anyone who waits for it goes on
      });
  if (!started)
    log_warn("corvid_base::task", "A task can't start", {{"task", name}, {"error", started.error().message}});
  return started;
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
  // The group goes on with an empty State, so its destructor finds nothing to wait for.
  const std::shared_ptr<State> left = std::exchange(state_, std::make_shared<State>());
  std::lock_guard lock(left->mutex);
  left->left_behind = true;
  // Added under the lock that Running's destructor takes: a task that ends is either gone from
  // this number or lowers the total afterwards.
  tasks_left_behind += left->running;
}

size_t TaskGroup::left_behind() {
  return tasks_left_behind;
}

size_t TaskGroup::running() const {
  std::lock_guard lock(state_->mutex);
  return state_->running;
}

}  // namespace corvid
