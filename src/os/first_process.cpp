/*
 * Splits process 1 in two by a fork: the child returns into the program, while the parent stays in
 * a loop that takes signals and reaps children.
 */
#include "os/first_process.h"

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

namespace corvid {

void leave_orphans_to_first_process() {
  if (::getpid() != 1) return;
  // Signals are blocked before the fork, so that none gets lost before sigwait takes it.
  sigset_t all, before;
  ::sigfillset(&all);
  ::sigprocmask(SIG_SETMASK, &all, &before);
  const pid_t program = ::fork();
  if (program <= 0) {  // the new process, or nothing but us
    ::sigprocmask(SIG_SETMASK, &before, nullptr);
    return;
  }
  while (true) {
    int number = 0;
    ::sigwait(&all, &number);
    if (number != SIGCHLD) ::kill(program, number);
    int status = 0;
    // One SIGCHLD may stand for several ended children, so this goes on until none is left.
    for (pid_t ended; (ended = ::waitpid(-1, &status, WNOHANG)) > 0;)
      if (ended == program) ::_exit(WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status));
  }
}

}  // namespace corvid
