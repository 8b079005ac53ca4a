/*
 * Wraps an epoll instance that one thread waits on, with an event counter that lets other threads
 * break into the wait. The counter is watched like the other descriptors, but a wait empties it
 * and leaves it out of its answer. Readiness is reported anew at each wait for as long as it
 * lasts.
 */
#include "os/poller.h"

#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>

namespace corvid {

Poller::Poller() : epoll_(epoll_create1(EPOLL_CLOEXEC)), wake_event_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  watch(wake_event_.get(), true, false);
}

void Poller::watch(int descriptor, bool readable, bool writable) {
  epoll_event event{};
  event.events = (readable ? EPOLLIN : 0u) | (writable ? EPOLLOUT : 0u);
  event.data.fd = descriptor;
  // Changing is tried first, because adding a descriptor that is watched already would fail.
  if (epoll_ctl(epoll_.get(), EPOLL_CTL_MOD, descriptor, &event) != 0 && errno == ENOENT)
    epoll_ctl(epoll_.get(), EPOLL_CTL_ADD, descriptor, &event);
}

void Poller::forget(int descriptor) {
  epoll_ctl(epoll_.get(), EPOLL_CTL_DEL, descriptor, nullptr);
}

const std::vector<Poller::Ready>& Poller::wait(std::optional<std::chrono::steady_clock::time_point> until) {
  using namespace std::chrono;
  int milliseconds = -1;
  if (until) {
    // Rounded up: 0.3 ms taken as 0 would return too early, again and again.
    const auto left = ceil<std::chrono::milliseconds>(*until - steady_clock::now()).count();
    // A time further off than a minute gives an empty answer after that minute, so callers look at
    // the clock again.
    milliseconds = static_cast<int>(std::clamp<int64_t>(left, 0, 60'000));
  }
  epoll_event events[64];
  const int count = epoll_wait(epoll_.get(), events, std::size(events), milliseconds);
  ready_.clear();
  for (int i = 0; i < count; ++i) {
    const int descriptor = events[i].data.fd;
    if (descriptor == wake_event_.get()) {
      uint64_t wakes;
      [[maybe_unused]] const auto size = read(wake_event_.get(), &wakes, sizeof wakes);
      continue;
    }
    const uint32_t set = events[i].events;
    ready_.push_back(
        {descriptor, (set & (EPOLLIN | EPOLLHUP)) != 0, (set & EPOLLOUT) != 0, (set & EPOLLERR) != 0});
  }
  return ready_;
}

void Poller::wake() {
  const uint64_t one = 1;
  [[maybe_unused]] const auto size = write(wake_event_.get(), &one, sizeof one);
}

}  // namespace corvid
