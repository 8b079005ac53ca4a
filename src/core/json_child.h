// A child process that is spoken with in JSON, one value a line.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string_view>

#include "base/json.h"
#include "base/json_outline.h"
#include "base/line_splitter.h"
#include "base/task.h"
#include "core/replies.h"
#include "os/process.h"

namespace corvid {

/// Functions for what the child says. They run in the one thread that reads its output, which must not wait
/// for an answer of the same child there.
struct JsonChildOptions {
  /// The first call.
  std::function<void()> on_start;
  /// A message that answers nobody, and the size of its line. Lines that aren't JSON are skipped.
  std::function<void(Json message, size_t size)> on_message;
  /// The last call: the program has ended with this code, or was ended.
  std::function<void(const Result<int>& exit_code)> on_end;
  /// Each line of its standard error. Without it they go nowhere.
  std::function<void(std::string_view line)> on_error_line;
  /// As in ChildOptions.
  std::function<std::chrono::steady_clock::time_point()> on_round;

  /// Which messages answer by their `id`. A question of the child's own, which has a `method`, never does.
  std::function<bool(const Json& message)> is_reply = [](const Json&) { return true; };
  /// What those get who wait when the child has gone.
  Error gone{"the program has ended"};

  /// A longer line is never held whole. Whoever it answers gets an error, and `on_long_line` is called.
  size_t longest_line = (16 << 20) - 1;
  std::function<void()> on_long_line;
  /// A child that leaves more than this unread is ended.
  size_t input_room = SIZE_MAX;
  size_t max_depth = 128;
  /// Skips lines that aren't even text too. Otherwise such a line is an error for all who wait: it could have
  /// been for anyone.
  bool skips_bad_text = false;
  /// From SIGTERM to SIGKILL. Zero: killed at once.
  std::chrono::milliseconds grace{0};
};

/// Any thread may call, and any number of requests may wait at the same time.
class JsonChild {
 public:
  static Result<std::unique_ptr<JsonChild>> start(const ProcessCommand& command, JsonChildOptions options);
  /// Ends the child with all that it has started.
  ~JsonChild();

  /// Writes a message, whose `id` must be unlike those of others that wait, and returns what answers it: the
  /// whole message or what `read` makes of it, before anything later is read. The limit holds for writing
  /// too; a child that doesn't take the line in this time is ended, since it hears nothing any more.
  Result<Json> request(const Json& message, std::chrono::nanoseconds limit, const CancelToken& cancel,
                       Replies::Read read = {});
  /// For what gets no answer. Never waits.
  Result<> send(const Json& message);

  /// Ends the child as the destructor does, and returns at once.
  void stop() { task_.cancel(); }
  /// Asks the program once more.
  void ask_to_end() const { child_->ask_to_end(); }
  /// It was stopped, has ended, or has closed its output.
  bool over() const { return silent_ || task_.token().cancelled(); }
  int id() const { return child_->id(); }

 private:
  explicit JsonChild(JsonChildOptions options);
  Result<uint64_t> write(const Json& message);

  // In the thread that reads.
  void read_to_end();
  void fall_silent();
  void take_line(std::string_view line);
  void take_long_line();
  std::optional<std::string> answered_id(const Json& message) const;

  const JsonChildOptions options_;
  LineSplitter output_;
  LineSplitter errors_;
  JsonOutline long_line_;
  Replies replies_;
  std::atomic<bool> silent_ = false;
  std::optional<ChildProcess> child_;
  TaskGroup task_;
};

}  // namespace corvid
