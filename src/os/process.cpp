#include "os/process.h"
#include "os/child_guard.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/queue.h"
#include "base/text.h"
#include "os/error.h"
#include "os/poller.h"
#include "os/process_tree.h"
#include "os/spawn.h"

namespace corvid {
namespace {

using Clock = std::chrono::steady_clock;
using Receiver = std::function<void(std::string_view)>;
constexpr auto never = Clock::time_point::max();

// What is still in the pipes when a program ends arrives within this time.
constexpr std::chrono::milliseconds last_output{100};

// Our end of an output stream, and who gets what arrives.
class OutputPipe {
 public:
  /// Gives the child's end; none when nobody wants the output.
  Result<Descriptor> connect(Receiver receiver) {
    if (!receiver) return Descriptor();
    receiver_ = std::move(receiver);
    Pipe pipe = TRY(open_pipe());
    pipe_ = std::move(pipe.reader);
    return std::move(pipe.writer);
  }

  bool open() const { return static_cast<bool>(pipe_); }
  void watch(Poller& poller) const { poller.watch(pipe_.get(), true, false); }

  /// Passes on what there is if the pipe is the one that is ready.
  void read_if(int ready, Poller& poller) {
    if (!open() || pipe_.get() != ready) return;
    char buffer[65536];  // as much as a pipe holds
    std::ranges::copy(unfinished_, buffer);
    const size_t waiting = unfinished_.size();
    const ssize_t size = TEMP_FAILURE_RETRY(read(pipe_.get(), buffer + waiting, sizeof buffer - waiting));
    if (size <= 0) {
      poller.forget(pipe_.get());
      return close();
    }
    // A character that isn't complete waits for its rest.
    const std::string_view bytes(buffer, waiting + static_cast<size_t>(size));
    const size_t complete = bytes.size() - unfinished_char_size(bytes);
    unfinished_ = bytes.substr(complete);
    if (complete > 0) receiver_(bytes.substr(0, complete));
  }

  void close() {
    pipe_.close();
    if (const std::string rest = std::exchange(unfinished_, {}); !rest.empty()) receiver_(rest);
  }

 private:
  Descriptor pipe_;
  Receiver receiver_;
  std::string unfinished_;
};

std::unexpected<Error> fail_write(const CancelToken& cancel) {
  if (cancel.cancelled()) return fail_cancelled();
  return fail(ErrorKind::timed_out, "the program doesn't read its input");
}

// "12s", "1.5s", "250ms"
std::string format_duration(std::chrono::nanoseconds duration) {
  const double seconds = std::chrono::duration<double>(duration).count();
  return seconds >= 1 ? fmt::format("{}s", seconds) : fmt::format("{}ms", seconds * 1000);
}

}  // namespace

// Only the thread that waits, and after it the destructor, uses the child's id and reaps it. So no
// signal can reach a stranger who was given the id of a child already reaped.
class ChildProcess::Impl {
 public:
  explicit Impl(ChildOptions options) : options_(std::move(options)) { input_turn_.push({}); }
  ~Impl();

  Result<> start(const ProcessCommand& command);
  Result<int> wait(const CancelToken& cancel);
  Result<> write(std::string_view bytes, const CancelToken& cancel, std::chrono::nanoseconds limit);
  void close_input();
  void signal(int number) const { send_signal(process_, number); }
  int id() const { return pid_; }

 private:
  bool reading() const { return output_.open() || errors_.open(); }
  void handle_exit();
  void handle_time();
  void stop(Error reason);
  void kill_all();
  void reap();
  Result<> write_now(std::string_view bytes, const CancelToken& cancel, Clock::time_point until);

  ChildOptions options_;
  pid_t pid_ = 0;
  Descriptor process_;  // readable for good once the child has ended
  OutputPipe output_;
  OutputPipe errors_;
  Clock::time_point until_ = never;  // when the time-out, the grace or the reading after the exit ends
  std::optional<Error> stopped_;     // why we ended it
  bool exited_ = false;
  std::optional<int> exit_code_;  // once reaped

  Descriptor input_;
  Queue<std::monostate> input_turn_;  // whoever took what is in it may use the input
};

ChildProcess::Impl::~Impl() {
  if (pid_ == 0 || exit_code_) return;
  kill_process_tree(pid_);
  reap();
}

Result<> ChildProcess::Impl::start(const ProcessCommand& command) {
  StandardStreams streams;
  streams.output = TRY(output_.connect(options_.on_output));
  streams.errors = TRY(errors_.connect(options_.on_errors));
  if (options_.takes_input) {
    Pipe pipe = TRY(open_pipe());
    fcntl(pipe.writer.get(), F_SETFL, O_NONBLOCK);
    input_ = std::move(pipe.writer);
    streams.input = std::move(pipe.reader);
  }
  pid_ = TRY(spawn(command, std::move(streams)));
  if (options_.timeout) until_ = Clock::now() + *options_.timeout;
  process_ = open_process(pid_);
  if (!process_) return fail_system();
  return {};
}

Result<int> ChildProcess::Impl::wait(const CancelToken& cancel) {
  Poller poller;
  const OnCancel on_cancel(cancel, [&] { poller.wake(); });
  poller.watch(process_.get(), true, false);
  output_.watch(poller);
  errors_.watch(poller);
  while (!exited_ || (reading() && Clock::now() < until_)) {
    if (cancel.cancelled()) stop(fail_cancelled().error());
    if (!exited_ && Clock::now() >= until_) handle_time();
    const auto next = std::min(until_, options_.on_round ? options_.on_round() : never);
    for (const auto& ready : poller.wait(next == never ? std::nullopt : std::optional(next))) {
      output_.read_if(ready.descriptor, poller);
      errors_.read_if(ready.descriptor, poller);
      if (ready.descriptor != process_.get()) continue;
      poller.forget(process_.get());
      handle_exit();
    }
  }
  if (reading() && options_.left_running == LeftRunning::awaited) kill_process_tree(pid_);
  output_.close();
  errors_.close();
  reap();
  if (stopped_) return std::unexpected(*stopped_);
  return *exit_code_;
}

void ChildProcess::Impl::handle_exit() {
  exited_ = true;
  if (stopped_ || options_.left_running == LeftRunning::ended) kill_process_tree(pid_);
  if (stopped_ || options_.left_running != LeftRunning::awaited) until_ = Clock::now() + last_output;
}

// Of the program itself; the reading after its exit just stops.
void ChildProcess::Impl::handle_time() {
  if (stopped_) return kill_all();
  stop({fmt::format("command timed out after {}", format_duration(*options_.timeout)), ErrorKind::timed_out});
}

void ChildProcess::Impl::stop(Error reason) {
  if (stopped_) return;
  stopped_ = std::move(reason);
  if (exited_ || options_.grace.count() == 0) return kill_all();
  kill(-pid_, SIGTERM);
  until_ = Clock::now() + options_.grace;
}

void ChildProcess::Impl::kill_all() {
  kill_process_tree(pid_);
  until_ = exited_ ? Clock::now() + last_output : never;
}

void ChildProcess::Impl::reap() {
  tell_guard_of_end(pid_);
  siginfo_t status{};
  TEMP_FAILURE_RETRY(waitid(P_PID, static_cast<id_t>(pid_), &status, WEXITED));
  exit_code_ = status.si_code == CLD_EXITED ? status.si_status : 128 + status.si_status;
}

Result<> ChildProcess::Impl::write(std::string_view bytes, const CancelToken& cancel,
                                   std::chrono::nanoseconds limit) {
  const auto now = Clock::now();
  const auto until = limit < never - now ? now + limit : never;
  if (!(until == never ? input_turn_.pop(cancel) : input_turn_.pop_for(limit, cancel)))
    return fail_write(cancel);
  Result<> result = write_now(bytes, cancel, until);
  input_turn_.push({});
  return result;
}

Result<> ChildProcess::Impl::write_now(std::string_view bytes, const CancelToken& cancel,
                                       Clock::time_point until) {
  const auto size = bytes.size();
  while (!bytes.empty()) {
    const ssize_t written = ::write(input_.get(), bytes.data(), bytes.size());
    if (written >= 0) {
      bytes.remove_prefix(static_cast<size_t>(written));
      continue;
    }
    if (errno == EINTR) continue;
    if (errno != EAGAIN) return fail_system();
    Poller poller;
    const OnCancel on_cancel(cancel, [&] { poller.wake(); });
    poller.watch(input_.get(), false, true);
    poller.watch(process_.get(), true, false);
    for (const auto& ready : poller.wait(until == never ? std::nullopt : std::optional(until)))
      if (ready.descriptor == process_.get()) return fail_system(EPIPE);
    if (!cancel.cancelled() && Clock::now() < until) continue;
    if (bytes.size() < size) input_.close();
    return fail_write(cancel);
  }
  return {};
}

void ChildProcess::Impl::close_input() {
  input_turn_.pop();
  input_.close();
  input_turn_.push({});
}

ChildProcess::ChildProcess(std::unique_ptr<Impl> impl) : impl_(std::move(impl)) {}
ChildProcess::ChildProcess(ChildProcess&&) noexcept = default;
ChildProcess& ChildProcess::operator=(ChildProcess&&) noexcept = default;
ChildProcess::~ChildProcess() = default;

Result<ChildProcess> ChildProcess::start(const ProcessCommand& command, ChildOptions options) {
  auto impl = std::make_unique<Impl>(std::move(options));
  TRY(impl->start(command));
  return ChildProcess(std::move(impl));
}

Result<int> ChildProcess::wait(const CancelToken& cancel) {
  return impl_->wait(cancel);
}
Result<> ChildProcess::write(std::string_view bytes, const CancelToken& cancel,
                             std::chrono::nanoseconds limit) {
  return impl_->write(bytes, cancel, limit);
}
void ChildProcess::close_input() {
  impl_->close_input();
}
int ChildProcess::id() const {
  return impl_->id();
}
void ChildProcess::signal(int number) const {
  impl_->signal(number);
}

Result<ProcessOutput> run_process(const ProcessCommand& command, const ProcessLimits& limits,
                                  const CancelToken& cancel) {
  ProcessOutput result;
  const CancelToken full = cancel.child();
  ChildOptions options;
  options.on_output = [&](std::string_view bytes) {
    const size_t room = limits.output - result.output.size();
    result.output += bytes.substr(0, room);
    if (bytes.size() <= room) return;
    result.truncated = true;
    full.cancel();
  };
  options.on_errors = [&](std::string_view bytes) {
    result.errors += bytes.substr(0, limits.errors - result.errors.size());
  };
  options.timeout = limits.timeout;
  options.grace = limits.grace;
  options.left_running = LeftRunning::awaited;
  ChildProcess child = TRY(ChildProcess::start(command, std::move(options)));
  const Result<int> exit_code = child.wait(full);
  if (!exit_code && (!result.truncated || cancel.cancelled())) return std::unexpected(exit_code.error());
  result.exit_code = exit_code.value_or(128 + SIGKILL);
  return result;
}

Result<> start_detached(const ProcessCommand& command) {
  return spawn_detached(command);
}

}  // namespace corvid
