#include "os/process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "os/child_guard.h"
#include "os/child_streams.h"
#include "os/error.h"
#include "os/process_tree.h"
#include "os/spawn.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
constexpr auto never = Clock::time_point::max();

// What is still in the pipes when a program ends arrives within this time.
constexpr std::chrono::milliseconds last_output{100};

// For a killed program. One of another user can't be killed, and one that waits for a dead disk doesn't end.
constexpr std::chrono::milliseconds last_moment{1500};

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
  explicit Impl(ChildOptions options) : options_(std::move(options)) {}
  ~Impl();

  Result<> start(const ProcessCommand& command);
  Result<int> wait(const CancelToken& cancel);
  Result<uint64_t> write(std::string_view bytes) { return input_.write(bytes, poller_); }
  uint64_t taken_input() const { return input_.taken(); }
  void close_input() { input_.finish(poller_); }
  Result<> resize(const TerminalSize& size) const { return input_.resize(size); }
  void signal(int number) const { send_signal(process_, number); }
  int id() const { return pid_; }

 private:
  Result<StandardStreams> open_streams();
  Result<StandardStreams> open_terminal();
  bool reading() const { return output_.open() || errors_.open(); }
  void handle_exit();
  void handle_time();
  void stop(Error reason);
  void kill_all();
  void close_streams();
  void drop_output();
  void reap();
  void leave_behind();

  ChildOptions options_;
  pid_t pid_ = 0;
  ProcessTree tree_{0};
  Descriptor process_;  // readable for good once the child has ended
  Poller poller_;
  ChildOutput output_;
  ChildOutput errors_;
  ChildInput input_;
  Clock::time_point until_ = never;  // when the time-out, the grace or the reading after the exit ends
  std::optional<Error> stopped_;     // why we ended it
  bool killed_ = false;
  bool exited_ = false;
  bool left_behind_ = false;
  bool ended_all_ = true;         // that it had started
  std::optional<int> exit_code_;  // once reaped
};

ChildProcess::Impl::~Impl() {
  if (pid_ == 0 || exit_code_ || left_behind_) return;
  tree_.kill();
  pollfd end{process_.get(), POLLIN, 0};
  if (!process_ || poll(&end, 1, static_cast<int>(last_moment.count())) != 0)
    reap();
  else
    leave_behind();
}

Result<StandardStreams> ChildProcess::Impl::open_streams() {
  StandardStreams streams;
  streams.output = TRY(output_.connect(options_.on_output, options_.on_output_end));
  streams.errors = TRY(errors_.connect(options_.on_errors));
  if (options_.takes_input) {
    Pipe pipe = TRY(open_pipe());
    fcntl(pipe.writer.get(), F_SETFL, O_NONBLOCK);
    input_.connect(std::move(pipe.writer), options_.input_room);
    streams.input = std::move(pipe.reader);
  }
  return streams;
}

Result<StandardStreams> ChildProcess::Impl::open_terminal() {
  PseudoTerminal terminal = TRY(open_pseudo_terminal(*options_.terminal));
  // One for each thread: whoever writes doesn't need the one that reads.
  Descriptor writer(fcntl(terminal.ours.get(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
  if (!writer) return fail_system();
  input_.connect(std::move(writer), options_.input_room);
  output_.connect(std::move(terminal.ours), options_.on_output, options_.on_output_end);
  StandardStreams streams;
  streams.terminal = std::move(terminal.theirs);
  return streams;
}

Result<> ChildProcess::Impl::start(const ProcessCommand& command) {
  StandardStreams streams = TRY(options_.terminal ? open_terminal() : open_streams());
  // A patient one that leaves something running, as our own server does, has ended the rest itself.
  const EndsWith others = options_.terminal ? EndsWith::terminal
                          : options_.left_running == LeftRunning::kept && options_.grace > 0ms
                              ? EndsWith::nobody
                              : EndsWith::all;
  pid_ = TRY(spawn(command, std::move(streams), options_.grace, others));
  tree_ = ProcessTree(pid_, others);
  if (options_.timeout) until_ = Clock::now() + *options_.timeout;
  process_ = open_process(pid_);
  if (!process_) return fail_system();
  return {};
}

Result<int> ChildProcess::Impl::wait(const CancelToken& cancel) {
  const OnCancel on_cancel(cancel, [&] { poller_.wake(); });
  poller_.watch(process_.get(), true, false);
  output_.watch(poller_);
  errors_.watch(poller_);
  while (!exited_ || (reading() && Clock::now() < until_)) {
    if (cancel.cancelled()) stop(fail_cancelled().error());
    if (!exited_ && Clock::now() >= until_) handle_time();
    if (left_behind_) break;
    const auto next = std::min(until_, options_.on_round ? options_.on_round() : never);
    input_.watch(poller_);
    for (const auto& ready : poller_.wait(next == never ? std::nullopt : std::optional(next))) {
      output_.read_if(ready.descriptor, poller_);
      errors_.read_if(ready.descriptor, poller_);
      input_.write_if(ready.descriptor, poller_);
      if (ready.descriptor != process_.get()) continue;
      poller_.forget(process_.get());
      handle_exit();
    }
  }
  if (exited_ && reading() && options_.left_running == LeftRunning::awaited) tree_.kill();
  if (exited_ && !killed_ && options_.left_running == LeftRunning::kept && !options_.terminal) drop_output();
  close_streams();
  if (!left_behind_) reap();
  if (left_behind_ || (stopped_ && !ended_all_))
    return fail(ErrorKind::busy, "the program can't be ended and still runs");
  if (stopped_) return std::unexpected(*stopped_);
  return *exit_code_;
}

void ChildProcess::Impl::handle_exit() {
  exited_ = true;
  // The others have as much time as it had.
  if (stopped_ && until_ != never) tree_.wait_until(until_);
  // Finding them takes a look at every process of the machine, so it isn't done twice.
  const bool others_end = stopped_ || options_.left_running == LeftRunning::ended;
  if (others_end && !killed_) ended_all_ = tree_.kill() && ended_all_;
  if (stopped_ || options_.left_running != LeftRunning::awaited) until_ = Clock::now() + last_output;
}

// Of the program itself; the reading after its exit just stops.
void ChildProcess::Impl::handle_time() {
  if (killed_) return leave_behind();
  if (stopped_ && tree_.is_held_up(options_.grace)) {
    until_ = Clock::now() + options_.grace;
    return;
  }
  if (stopped_) return kill_all();
  stop({fmt::format("command timed out after {}", format_duration(*options_.timeout)), ErrorKind::timed_out});
}

void ChildProcess::Impl::stop(Error reason) {
  if (stopped_) return;
  stopped_ = std::move(reason);
  if (exited_ || options_.grace.count() == 0) return kill_all();
  tree_.ask_to_end();
  if (options_.terminal) close_streams();  // it hangs up
  until_ = Clock::now() + options_.grace;
}

void ChildProcess::Impl::close_streams() {
  input_.close(poller_);
  output_.close(poller_);
  errors_.close(poller_);
}

// Who was left running would fail at the next line that it prints, were nobody there to read it. Somebody
// must be, also after our own end.
void ChildProcess::Impl::drop_output() {
  for (ChildOutput* output : {&output_, &errors_})
    if (Descriptor reader = output->release(poller_))
      (void)spawn_detached({.program = "cat", .directory = "/", .environment = Environment{}},
                           std::move(reader));
}

void ChildProcess::Impl::kill_all() {
  ended_all_ = tree_.kill() && ended_all_;
  killed_ = true;
  until_ = Clock::now() + (exited_ ? last_output : last_moment);
}

void ChildProcess::Impl::leave_behind() {
  left_behind_ = true;
  reap_later(pid_);
}

void ChildProcess::Impl::reap() {
  tell_guard_of_end(pid_);
  siginfo_t status{};
  TEMP_FAILURE_RETRY(waitid(P_PID, static_cast<id_t>(pid_), &status, WEXITED));
  exit_code_ = status.si_code == CLD_EXITED ? status.si_status : 128 + status.si_status;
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
Result<uint64_t> ChildProcess::write(std::string_view bytes) {
  return impl_->write(bytes);
}
uint64_t ChildProcess::taken_input() const {
  return impl_->taken_input();
}
void ChildProcess::close_input() {
  impl_->close_input();
}
Result<> ChildProcess::resize(const TerminalSize& size) {
  return impl_->resize(size);
}
int ChildProcess::id() const {
  return impl_->id();
}
void ChildProcess::signal(int number) const {
  impl_->signal(number);
}
void ChildProcess::ask_to_end() const {
  signal(SIGTERM);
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

Result<> open_on_desktop(const std::string& target, const Environment& environment) {
  return start_detached(
      {.program = "xdg-open", .arguments = {target}, .environment = scrub_child_env(environment)});
}

}  // namespace corvid
