// Child processes: run a program to its end, or keep one and talk with it.
//
// Nothing here needs a shell. A child gets a session of its own, by default without a terminal, so that
// it can't ask there for a password; it inherits no descriptor but its three streams, and it dies
// with this process, however that ends.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/cancel.h"
#include "base/result.h"
#include "os/environment.h"

namespace corvid {

/// What is started. The program is a path, relative to the directory, or a name that is looked up
/// on the command's PATH.
struct ProcessCommand {
  std::string program;
  std::vector<std::string> arguments;      // without the program's own name
  std::string directory;                   // empty: ours
  std::optional<Environment> environment;  // nothing: ours as it is
  std::optional<uint64_t> memory = {};     // it, and each that it starts, gets no more
};

struct ProcessLimits {
  std::optional<std::chrono::nanoseconds> timeout;
  /// How much output is kept. A program that prints more is ended: nobody will read it.
  size_t output = SIZE_MAX;
  /// What goes beyond this is dropped.
  size_t errors = SIZE_MAX;
  /// From SIGTERM to SIGKILL when it has to end. Zero: killed at once.
  std::chrono::milliseconds grace{0};
};

struct ProcessOutput {
  int exit_code = 0;  // 128 + n after signal n
  std::string output;
  std::string errors;
  bool truncated = false;  // it printed more than the limit
};

/// Runs a program with empty input until it has ended and its output is closed. When the time is
/// over or the token fires, all that it started ends with it. Errors name a program that can't be
/// started; a time-out has the kind timed_out.
Result<ProcessOutput> run_process(const ProcessCommand& command, const ProcessLimits& limits,
                                  const CancelToken& cancel);

/// Starts a program that may outlive us, such as a browser. All its streams are empty.
Result<> start_detached(const ProcessCommand& command);

/// Has the desktop open an address or a folder, as a double click would. What opens gets none of the
/// passwords and keys in the environment.
Result<> open_on_desktop(const std::string& target, const Environment& environment = current_environment());

/// What becomes of processes that a program leaves running when it ends by itself.
enum class LeftRunning : uint8_t {
  ended,
  kept,     // what they still print is read for 100 ms, and then dropped
  awaited,  // until they close the program's output; at its time-out they end
};

struct TerminalSize {
  uint16_t columns = 80;
  uint16_t rows = 24;
};

struct ChildOptions {
  /// Get the output as it comes, never cut within a UTF-8 character, in the thread that waits.
  /// A stream without a function goes to the null device.
  std::function<void(std::string_view)> on_output, on_errors;
  /// The output has closed. The program may go on.
  std::function<void()> on_output_end;
  /// For what is due at a time, such as progress reports: called after each piece of output, and
  /// at the time that it answered last.
  std::function<std::chrono::steady_clock::time_point()> on_round;
  /// Opens a pipe for `write`. Without it the input is at its end from the start.
  bool takes_input = false;
  /// How much of what was written may wait for the program.
  size_t input_room = SIZE_MAX;
  std::optional<std::chrono::nanoseconds> timeout;
  /// Runs it in a terminal of its own, which brings output and errors together and always takes input.
  std::optional<TerminalSize> terminal;
  /// From SIGTERM to SIGKILL when it has to end, also when this program is killed. Zero: killed at once. A
  /// terminal hangs up instead, as when its window is closed.
  std::chrono::milliseconds grace{0};
  LeftRunning left_running = LeftRunning::ended;
};

/// A running program. One thread waits for it and reads its output meanwhile; others may write.
/// To end it, fire the token of `wait`. Destroying it kills it with all that it started.
class ChildProcess {
 public:
  static Result<ChildProcess> start(const ProcessCommand& command, ChildOptions options);
  ChildProcess(ChildProcess&&) noexcept;
  ChildProcess& operator=(ChildProcess&&) noexcept;
  ~ChildProcess();

  /// Returns the exit code, 128 + n after signal n, once the program has ended and its output was
  /// read. A time-out and a fired token end it with all that it started, and are errors; of kind busy
  /// when it can't be ended, as a program of another user, and was left running. Call it once.
  Result<int> wait(const CancelToken& cancel);

  /// As others see it, in /proc for example. After `wait` has returned it may be another's.
  int id() const;

  /// For the program alone; nothing happens when it has ended.
  void signal(int number) const;
  /// With SIGTERM, as `wait` does it when it has to end. Some programs only listen to who asks twice.
  void ask_to_end() const;

  /// Gives the program all of `bytes`, in one piece among those of other threads. Never waits: what it
  /// doesn't take at once goes on its way during `wait`. Fails when the program has ended or closed its
  /// input, and with the kind busy, having written nothing, when too much waits already. Returns how much was
  /// written in all.
  Result<uint64_t> write(std::string_view bytes);
  /// How much of that the program has taken. A pipe's 64 KiB count as taken.
  uint64_t taken_input() const;
  /// After what was written.
  void close_input();
  /// Of its terminal. The programs there learn of it.
  Result<> resize(const TerminalSize& size);

 private:
  class Impl;
  explicit ChildProcess(std::unique_ptr<Impl> impl);
  std::unique_ptr<Impl> impl_;
};

}  // namespace corvid
