#include "os/signals.h"

#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace corvid {
namespace {

int stop_event = -1;
pid_t program = 0;

void wake_waiting() {
  const int saved_errno = errno;
  const uint64_t one = 1;
  [[maybe_unused]] const auto written = write(stop_event, &one, sizeof one);
  errno = saved_errno;
}

void request_stop(int number) {
  // A child that was stopped before it became its own program must not stop this one.
  if (getpid() != program) _exit(128 + number);
  wake_waiting();
}

}  // namespace

void ignore_write_signals() {
  signal(SIGPIPE, SIG_IGN);
  signal(SIGXFSZ, SIG_IGN);
}

void catch_stop_signals() {
  program = getpid();
  stop_event = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  if (stop_event < 0) return;  // the signals then end the program outright
  struct sigaction action{};
  action.sa_handler = request_stop;
  action.sa_flags = SA_RESTART;
  for (const int number : {SIGINT, SIGTERM, SIGHUP}) {
    struct sigaction before{};
    sigaction(number, nullptr, &before);
    if (number != SIGHUP || before.sa_handler != SIG_IGN) sigaction(number, &action, nullptr);
  }
}

Result<StopCause> wait_for_stop(StopOptions options, const CancelToken& cancel) {
  const OnCancel wake(cancel, wake_waiting);
  // poll passes over a negative descriptor.
  pollfd sources[]{{stop_event, POLLIN, 0}, {options.watch_input ? STDIN_FILENO : -1, POLLIN, 0}};
  while (true) {
    if (poll(sources, std::size(sources), -1) < 0) continue;
    if (sources[0].revents != 0) return cancel.cancelled() ? StopCause::cancelled : StopCause::signal;
    char ignored[256];
    const ssize_t size = read(STDIN_FILENO, ignored, sizeof ignored);
    if (size == 0) return StopCause::input_ended;
    if (size < 0 && errno != EINTR && errno != EAGAIN) return fail("{}", std::strerror(errno));
  }
}

}  // namespace corvid
