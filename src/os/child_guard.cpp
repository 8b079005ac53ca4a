#include "os/child_guard.h"

#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <map>
#include <string_view>

#include "os/path.h"
#include "os/process_tree.h"
#include "os/spawn.h"

namespace corvid {
namespace {

constexpr const char* guard_argument = "--guard-children";
std::atomic<bool> guarding = false;

// What the guard reads; small enough that pipes never tear it.
struct Message {
  pid_t child = 0;
  bool runs = false;
};

[[noreturn]] void guard() {
  // A stop meant for all processes of a service reaches us too. We end when the program has.
  for (const int number : {SIGINT, SIGTERM, SIGHUP}) ::signal(number, SIG_IGN);
  std::map<pid_t, unsigned long long> children;  // with their start times
  Message message;
  while (TEMP_FAILURE_RETRY(::read(STDIN_FILENO, &message, sizeof message)) == sizeof message)
    if (message.runs)
      children.emplace(message.child, process_start_time(message.child));
    else
      children.erase(message.child);
  for (const auto& [child, start_time] : children) {
    // As long as anything of a child's session lives, no other process gets its id.
    const auto now = process_start_time(child);
    if (now == 0 || now == start_time) kill_process_tree(child);
  }
  ::_exit(0);
}

Descriptor start_guard() {
  auto pipe = open_pipe();
  if (!pipe) return {};
  // It needs nothing of our environment, where secrets may stand.
  const ProcessCommand command{.program = absolute_normalized_path("/proc/self/exe"),
                               .arguments = {guard_argument},
                               .environment = Environment{}};
  if (!spawn_detached(command, std::move(pipe->reader))) return {};
  return std::move(pipe->writer);
}

void tell(int pipe, const Message& message) {
  if (pipe >= 0) [[maybe_unused]]
    const auto size = TEMP_FAILURE_RETRY(::write(pipe, &message, sizeof message));
}

}  // namespace

void guard_children(int argument_count, char** arguments) {
  if (argument_count == 2 && std::string_view(arguments[1]) == guard_argument) guard();
  guarding = true;
}

int pipe_to_guard() {
  if (!guarding) return -1;
  static const Descriptor& pipe = *new Descriptor(start_guard());  // open until the very end
  return pipe.get();
}

void tell_guard_of_start(int pipe) {
  tell(pipe, {::getpid(), true});
}

void tell_guard_of_end(pid_t child) {
  tell(pipe_to_guard(), {child, false});
}

}  // namespace corvid
