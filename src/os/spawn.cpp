#include "os/spawn.h"

#include <fcntl.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <thread>

#include "base/guarded.h"
#include "base/queue.h"
#include "os/child_guard.h"
#include "os/error.h"
#include "os/path.h"
#include "os/remote_disks.h"

namespace corvid {
namespace {

std::optional<rlimit> open_files_before;  // set before the first thread starts

// All that the new process needs, made beforehand: between fork and exec it may not allocate.
struct Start {
  std::string program;
  std::vector<char*> arguments;
  std::vector<char*> environment;
  Descriptor directory;
  StandardStreams streams;
  bool detached = false;
  std::chrono::milliseconds grace{0};
  EndsWith others = EndsWith::all;
  std::optional<rlimit> memory;
  int guard = -1;
  pid_t parent = getpid();
  Pipe failure;  // takes the error number; closes by itself when the program runs
};

// With a stream of ours closed, a new descriptor may get its number. The new process would lose it
// when it sets up its own streams.
Descriptor keep_above_streams(int number) {
  Descriptor descriptor(number);
  if (number < 0 || number > STDERR_FILENO) return descriptor;
  return Descriptor(fcntl(number, F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
}

std::unexpected<Error> fail_start(std::string_view what, int code = errno) {
  Error error = system_error(code);
  error.message = fmt::format("{}: {}", what, error.message);
  return std::unexpected(std::move(error));
}

// Handlers would run in the new process until exec, on the memory that it shares with us. What we ignore for
// ourselves has its usual meaning there, and in a terminal all that we were told to ignore: Ctrl+C must work
// there even if we were started in the background.
void reset_signals(bool all) {
  for (int number = 1; number < NSIG; ++number) {
    struct sigaction action{};
    if (sigaction(number, nullptr, &action) != 0) continue;
    const bool ours = all || number == SIGPIPE || number == SIGXFSZ;
    if (action.sa_handler == SIG_DFL || (action.sa_handler == SIG_IGN && !ours)) continue;
    action = {};
    sigaction(number, &action, nullptr);
  }
  sigset_t none;
  sigemptyset(&none);
  sigprocmask(SIG_SETMASK, &none, nullptr);
}

[[noreturn]] void give_up(const Start& start) {
  const int error = errno;
  [[maybe_unused]] const auto size = write(start.failure.writer.get(), &error, sizeof error);
  _exit(127);
}

// Runs in the new process, which borrows our memory until exec: system calls only.
[[noreturn, gnu::noinline]] void become_program(const Start& start) {
  setsid();
  const int terminal = start.streams.terminal.get();
  if (!start.detached) {
    // The guard asks first and finds more. Without it the system at least ends this one.
    if (!tell_guard_of_start(start.guard, start.grace, start.others)) {
      prctl(PR_SET_PDEATHSIG, start.grace.count() == 0 ? SIGKILL : terminal < 0 ? SIGTERM : SIGHUP);
      signal(SIGPIPE, SIG_IGN);  // drops the one that waits if the guard was killed: it would end the program
    }
    if (getppid() != start.parent) _exit(127);  // it died before we asked for the signal
  }
  reset_signals(terminal >= 0);
  if (open_files_before) setrlimit(RLIMIT_NOFILE, &*open_files_before);
  if (start.memory) setrlimit(RLIMIT_DATA, &*start.memory);
  const auto becomes = [&](const Descriptor& stream, int number) {
    return dup2(terminal < 0 ? stream.get() : terminal, number) >= 0;
  };
  const bool ready =
      (terminal < 0 || ioctl(terminal, TIOCSCTTY, 0) == 0) && becomes(start.streams.input, STDIN_FILENO) &&
      becomes(start.streams.output, STDOUT_FILENO) && becomes(start.streams.errors, STDERR_FILENO) &&
      (!start.directory || fchdir(start.directory.get()) == 0);
  if (ready) {
    // Libraries, and whoever started us, may have left descriptors open.
    close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);
    execve(start.program.c_str(), start.arguments.data(), start.environment.data());
  }
  give_up(start);
}

// The system sends the parent-death signal when the thread that forked ends. So all children come
// from one thread, which never does. vfork costs the same however large we are.
class Starter {
 public:
  static Starter& instance() {
    static Starter* starter = new Starter;
    return *starter;
  }

  /// The process id, or a negative error number.
  pid_t fork(const Start& start) {
    detached_.with([](std::vector<pid_t>& pids) {
      std::erase_if(pids, [](pid_t pid) { return waitpid(pid, nullptr, WNOHANG) != 0; });
    });
    const OneShot<pid_t> answer;
    requests_.push({&start, answer});
    return *answer.wait();
  }

  /// Nobody waits for this child: it is reaped when another one starts after its end.
  void leave_alone(pid_t pid) {
    detached_.with([&](std::vector<pid_t>& pids) { pids.push_back(pid); });
  }

 private:
  struct Request {
    const Start* start;
    OneShot<pid_t> answer;
  };

  Starter() {
    std::thread([this] {
      pthread_setname_np(pthread_self(), "start children");
      sigset_t all;
      sigfillset(&all);
      pthread_sigmask(SIG_SETMASK, &all, nullptr);
      while (const auto request = requests_.pop()) {
        // posix_spawn can't ask for the parent-death signal.
        const pid_t pid = vfork();  // NOLINT(bugprone-unsafe-functions)
        if (pid == 0) become_program(*request->start);
        request->answer.set(pid < 0 ? -errno : pid);
      }
    }).detach();
  }

  Queue<Request> requests_;
  Guarded<std::vector<pid_t>> detached_;
};

/// The process id, or a negative error number.
pid_t fork_there(const Start& start) {
  try {
    return Starter::instance().fork(start);
  } catch (const std::system_error& error) {  // no thread was left for it
    return -error.code().value();
  }
}

Result<std::string> find_program(const std::string& name, const Environment& environment) {
  if (name.contains('/')) return name;
  const auto path = environment.find("PATH");
  const auto found = path == environment.end() ? find_in_path(name) : find_in_path(name, path->second);
  if (!found) return fail_start(name, ENOENT);
  return *found;
}

// The system would cut a text at a NUL byte, and another command would run than the one given.
Result<std::vector<char*>> pointers_to(std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (std::string& text : texts) {
    if (text.contains('\0')) return fail(ErrorKind::invalid, "a command can't hold a NUL byte");
    pointers.push_back(text.data());
  }
  pointers.push_back(nullptr);
  return pointers;
}

Result<Descriptor> open_null() {
  Descriptor null = keep_above_streams(open("/dev/null", O_RDWR | O_CLOEXEC));
  if (!null) return fail_start("/dev/null");
  return null;
}

Result<pid_t> start_program(const ProcessCommand& command, Start start) {
  const Environment environment = command.environment ? *command.environment : current_environment();
  start.program = TRY(find_program(command.program, environment));
  std::vector<std::string> arguments{command.program};
  arguments.insert(arguments.end(), command.arguments.begin(), command.arguments.end());
  start.arguments = TRY(pointers_to(arguments));
  std::vector<std::string> variables;
  for (const auto& [name, value] : environment) variables.push_back(fmt::format("{}={}", name, value));
  start.environment = TRY(pointers_to(variables));
  if (command.memory) start.memory = rlimit{.rlim_cur = *command.memory, .rlim_max = *command.memory};
  if (!command.directory.empty()) {
    TRY(expect_disk_to_answer(command.directory));
    // Opened here, so that a folder that dies just now holds up this caller only.
    const int directory = open(system_path(command.directory), O_PATH | O_DIRECTORY | O_CLOEXEC);
    start.directory = keep_above_streams(directory);
    if (!start.directory || faccessat(start.directory.get(), ".", X_OK, AT_EACCESS) != 0)
      return fail_start(command.directory);
  }
  for (Descriptor* stream : {&start.streams.input, &start.streams.output, &start.streams.errors})
    if (!*stream) *stream = TRY(open_null());
  start.failure = TRY(open_pipe());

  const pid_t pid = fork_there(start);
  if (pid < 0) return fail_start(command.program, -pid);
  start.failure.writer.close();
  int error = 0;
  const bool failed = TEMP_FAILURE_RETRY(read(start.failure.reader.get(), &error, sizeof error)) > 0;
  if (!failed) return pid;
  if (!start.detached) tell_guard_of_end(pid);
  waitpid(pid, nullptr, 0);
  return fail_start(command.program, error);
}

}  // namespace

Result<Pipe> open_pipe() {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return fail_system();
  return Pipe{keep_above_streams(ends[0]), keep_above_streams(ends[1])};
}

Result<PseudoTerminal> open_pseudo_terminal(const TerminalSize& size) {
  PseudoTerminal terminal;
  terminal.ours = keep_above_streams(posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC | O_NONBLOCK));
  if (!terminal.ours || unlockpt(terminal.ours.get()) != 0) return fail_system();
  terminal.theirs =
      keep_above_streams(ioctl(terminal.ours.get(), TIOCGPTPEER, O_RDWR | O_NOCTTY | O_CLOEXEC));
  termios modes{};
  if (!terminal.theirs || tcgetattr(terminal.theirs.get(), &modes) != 0) return fail_system();
  modes.c_iflag |= IUTF8;  // Backspace takes a whole character
  if (tcsetattr(terminal.theirs.get(), TCSANOW, &modes) != 0) return fail_system();
  TRY(resize_terminal(terminal.ours, size));
  return terminal;
}

Result<> resize_terminal(const Descriptor& terminal, const TerminalSize& size) {
  const winsize wanted{.ws_row = size.rows, .ws_col = size.columns};
  if (ioctl(terminal.get(), TIOCSWINSZ, &wanted) != 0) return fail_system();
  return {};
}

Result<pid_t> spawn(const ProcessCommand& command, StandardStreams streams, std::chrono::milliseconds grace,
                    EndsWith others) {
  Start start;
  start.grace = grace;
  start.others = others;
  start.guard = pipe_to_guard();
  start.streams = std::move(streams);
  return start_program(command, std::move(start));
}

void reap_later(pid_t child) {
  Starter::instance().leave_alone(child);
}

Result<> spawn_detached(const ProcessCommand& command, Descriptor input) {
  Start start;
  start.streams.input = std::move(input);
  start.detached = true;
  const pid_t pid = TRY(start_program(command, std::move(start)));
  Starter::instance().leave_alone(pid);
  return {};
}

void allow_many_open_files() {
  rlimit limit{};
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
  const rlimit most{.rlim_cur = limit.rlim_max, .rlim_max = limit.rlim_max};
  if (setrlimit(RLIMIT_NOFILE, &most) == 0) open_files_before = limit;
}

}  // namespace corvid
