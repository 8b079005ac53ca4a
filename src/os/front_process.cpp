#include "os/front_process.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

namespace corvid {
namespace {

pid_t front = 0;  // none

/// What the program tells the front when it ends without waiting for its threads.
int farewell() {
  return SIGRTMIN;
}

/// Ends as the program did, so that a shell can say "Segmentation fault".
[[noreturn]] void end_like(int status) {
  if (WIFSIGNALED(status)) {
    prctl(PR_SET_DUMPABLE, 0);  // the program has left a core dump, if any was wanted
    signal(WTERMSIG(status), SIG_DFL);
    raise(WTERMSIG(status));
    sigset_t number;
    sigemptyset(&number);
    sigaddset(&number, WTERMSIG(status));
    sigprocmask(SIG_UNBLOCK, &number, nullptr);
  }
  _exit(WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status));
}

void reap(pid_t program) {
  int status = 0;
  for (pid_t ended; (ended = waitpid(-1, &status, WNOHANG)) > 0;)
    if (ended == program) end_like(status);
}

[[noreturn]] void stand_in_front_of(pid_t program, const sigset_t& signals) {
  while (true) {
    siginfo_t about{};
    const int number = sigwaitinfo(&signals, &about);
    if (number == farewell() && about.si_pid == program) {
      constexpr timespec moment{.tv_sec = 0, .tv_nsec = 100'000'000};
      sigset_t end;
      sigemptyset(&end);
      sigaddset(&end, SIGCHLD);
      sigtimedwait(&end, nullptr, &moment);  // usually it can end
      _exit(about.si_value.sival_int);
    }
    if (number > 0 && number != SIGCHLD) kill(program, number);
    reap(program);
  }
}

}  // namespace

void go_on_behind_front() {
  const pid_t parent = getpid();
  signal(SIGCHLD, SIG_DFL);  // were it ignored, nobody would learn how a child has ended
  sigset_t signals, before;
  sigfillset(&signals);
  // Ctrl+Z stops both, and the shell has to see it.
  for (const int number : {SIGTSTP, SIGTTIN, SIGTTOU}) sigdelset(&signals, number);
  sigprocmask(SIG_SETMASK, &signals, &before);
  const pid_t program = fork();
  if (program > 0) stand_in_front_of(program, signals);
  if (program == 0) {
    front = parent;
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (getppid() != front) _exit(0);  // it died before we asked for the signal
  }
  sigprocmask(SIG_SETMASK, &before, nullptr);
}

// A thread that watches the clock might be refused by the system, or need a lock that somebody holds.
void end_at_latest_in(std::chrono::milliseconds time) {
  signal(SIGALRM, [](int) { end_now(0); });
  const itimerval timer{.it_interval = {},
                        .it_value = {.tv_sec = time.count() / 1000, .tv_usec = time.count() % 1000 * 1000}};
  setitimer(ITIMER_REAL, &timer, nullptr);
}

// Also runs as a signal's handler: system calls only.
void end_now(int status) {
  if (front != 0) sigqueue(front, farewell(), {.sival_int = status});
  // Whoever reads what we print waits for its end, which a thread that stays would hold back.
  const int null = open("/dev/null", O_RDWR | O_CLOEXEC);
  for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) dup2(null, stream);
  _exit(status);
}

}  // namespace corvid
