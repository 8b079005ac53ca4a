// Tasks: functions on the threads of one growing, reusing pool. Whoever starts one joins it.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/cancel.h"
#include "base/result.h"

namespace corvid {

/// Runs tasks and ends with them. Declare it as the last member, so that its tasks stop before
/// what they use dies.
class TaskGroup {
 public:
  /// The group's token is a child of `parent`.
  explicit TaskGroup(const CancelToken& parent = CancelToken::none());
  /// Cancels the token and waits for all tasks.
  ~TaskGroup();
  TaskGroup(const TaskGroup&) = delete;
  TaskGroup& operator=(const TaskGroup&) = delete;

  /// Runs `task` on a thread of the pool; never waits for a free one. `name` is a literal that
  /// shows in thread lists and logs. An exception that escapes is logged and ends only this task.
  /// Fails when the system has no thread left: then nothing has begun, and what `task` owned is gone.
  Result<> start(const char* name, std::move_only_function<void()> task);

  /// Waits until no task runs. Tasks may start further ones meanwhile.
  void wait();
  /// False when some still run after `timeout`.
  bool wait_for(std::chrono::nanoseconds timeout);
  size_t running() const;
  /// Cancels the token and forgets the tasks, which the destructor then doesn't wait for. For those that
  /// don't end when they should: what they use must live as long as they or the program.
  void leave_behind();
  /// How many such tasks of the whole program still run.
  static size_t left_behind();

  const CancelToken& token() const { return token_; }
  void cancel() { token_.cancel(); }

 private:
  struct State;
  class Running;
  CancelToken token_;
  std::shared_ptr<State> state_;
};

}  // namespace corvid
