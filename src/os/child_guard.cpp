#include "os/child_guard.h"

#include <signal.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <cstdlib>
#include <map>
#include <string_view>

#include "os/spawn.h"

namespace corvid {
namespace {

constexpr const char* guard_argument = "--guard-children";

/// Empty: nobody is guarded. It is there before everything else and until the very end.
std::string& guard_program() {
  static std::string& program = *new std::string;
  return program;
}

// What the guard reads; small enough that pipes never tear it.
struct Message {
  pid_t child = 0;
  bool runs = false;
  std::chrono::milliseconds grace{0};
  EndsWith others = EndsWith::all;
};

struct Child {
  unsigned long long start_time;  // tells the child from a later process of the same id
  std::chrono::milliseconds grace;
  EndsWith others;
};

// Asks those that have time to end, kills the others meanwhile, and then what is left.
void end_children(const std::map<pid_t, Child>& children) {
  using Clock = std::chrono::steady_clock;
  std::multimap<std::chrono::milliseconds, ProcessTree> trees;
  for (const auto& [id, child] : children) {
    // As long as anything of a child's session lives, no other process gets its id.
    const auto now = process_start_time(id);
    if (now == 0 || now == child.start_time) trees.emplace(child.grace, ProcessTree(id, child.others));
  }
  const auto start = Clock::now();
  for (auto& [grace, tree] : trees)
    if (grace.count() > 0) tree.ask_to_end();
  for (auto& [grace, tree] : trees) {
    auto until = start + grace;
    for (tree.wait_until(until); tree.is_held_up(grace); tree.wait_until(until)) until = Clock::now() + grace;
    tree.kill();
  }
}

[[noreturn]] void guard() {
  // A stop meant for all processes of a service reaches us too. We end when the program has.
  for (const int number : {SIGINT, SIGTERM, SIGHUP}) ::signal(number, SIG_IGN);
  ::prctl(PR_SET_NAME, "child-guard");
  std::map<pid_t, Child> children;
  Message message;
  while (TEMP_FAILURE_RETRY(::read(STDIN_FILENO, &message, sizeof message)) == sizeof message)
    if (message.runs)
      children.emplace(message.child,
                       Child{process_start_time(message.child), message.grace, message.others});
    else
      children.erase(message.child);
  end_children(children);
  ::_exit(0);
}

Descriptor start_guard() {
  auto pipe = open_pipe();
  if (!pipe) return {};
  // It needs nothing of our environment, where secrets may stand. Whoever kills all processes that are called
  // as we are mustn't find it.
  const ProcessCommand command{
      .program = guard_program(), .arguments = {guard_argument}, .environment = Environment{}};
  if (!spawn_detached(command, std::move(pipe->reader))) return {};
  return std::move(pipe->writer);
}

bool tell(int pipe, const Message& message) {
  return pipe >= 0 && TEMP_FAILURE_RETRY(::write(pipe, &message, sizeof message)) == sizeof message;
}

}  // namespace

void guard_children(int argument_count, char** arguments, std::string program) {
  if (argument_count == 2 && std::string_view(arguments[1]) == guard_argument) guard();
  guard_program() = std::move(program);
}

int pipe_to_guard() {
  if (guard_program().empty()) return -1;
  static const Descriptor& pipe = *new Descriptor(start_guard());  // open until the very end
  return pipe.get();
}

bool tell_guard_of_start(int pipe, std::chrono::milliseconds grace, EndsWith others) {
  return tell(pipe, {::getpid(), true, grace, others});
}

void tell_guard_of_end(pid_t child) {
  tell(pipe_to_guard(), {child, false});
}

}  // namespace corvid
