#include "os/process_tree.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdlib>
#include <set>
#include <vector>

#include "os/file.h"
#include "os/path.h"
#include "os/poller.h"

namespace corvid {
namespace {

struct Process {
  pid_t id = 0;
  pid_t parent = 0;
  pid_t group = 0;
  pid_t session = 0;
  pid_t front = 0;                    // the group in front, in its terminal
  unsigned long long start_time = 0;  // tells it from a later process of the same id
  char state = 0;
  unsigned long user_time = 0, system_time = 0;  // in ticks, of which a second has a hundred
  auto operator<=>(const Process&) const = default;
};

std::optional<Process> read_process(pid_t id) {
  const Descriptor file(open(fmt::format("/proc/{}/stat", id).c_str(), O_RDONLY | O_CLOEXEC));
  char text[1024];
  const ssize_t size = file ? read(file.get(), text, sizeof text - 1) : 0;
  if (size <= 0) return std::nullopt;
  text[size] = 0;
  // The program's name stands in parentheses and may hold some itself.
  const char* fields = std::strrchr(text, ')');
  Process process{.id = id};
  if (fields == nullptr ||
      std::sscanf(fields, ") %c %d %d %d %*s %d %*s %*s %*s %*s %*s %lu %lu %*s %*s %*s %*s %*s %*s %llu",
                  &process.state, &process.parent, &process.group, &process.session, &process.front,
                  &process.user_time, &process.system_time, &process.start_time) != 8 ||
      process.session <= 0)
    return std::nullopt;
  return process;
}

std::vector<Process> all_processes() {
  std::vector<Process> processes;
  for (const FolderEntry& entry : list_folder("/proc").value_or(std::vector<FolderEntry>{}))
    if (const pid_t id = std::atoi(entry.name.c_str()); id > 0)
      if (const auto process = read_process(id)) processes.push_back(*process);
  return processes;
}

using Known = std::vector<std::pair<pid_t, unsigned long long>>;

std::vector<Process> processes_below(pid_t root, const Known& known) {
  std::vector<Process> others = all_processes();
  std::vector<Process> found;
  std::set<pid_t> ids{root}, sessions{root};
  const auto belongs = [&](const Process& process) {
    return sessions.contains(process.session) || ids.contains(process.parent) ||
           std::ranges::find(known, std::pair(process.id, process.start_time)) != known.end();
  };
  // A parent may stand behind its children in the list.
  for (size_t before = SIZE_MAX; before != others.size();) {
    before = others.size();
    std::erase_if(others, [&](const Process& process) {
      if (!belongs(process)) return false;
      ids.insert(process.id);
      // Only who belongs here can have begun it.
      sessions.insert(process.session);
      found.push_back(process);
      return true;
    });
  }
  return found;
}

/// As `nohup` leaves a program: it ignores that a terminal hangs up, and has nothing to do with one.
bool is_protected(const Process& process) {
  const std::string place = fmt::format("/proc/{}/", process.id);
  const std::string status = read_file(place + "status").value_or("");
  const size_t ignored = status.find("\nSigIgn:\t");
  const unsigned long long signals =
      ignored == status.npos ? 0 : std::strtoull(status.c_str() + ignored + 9, nullptr, 16);
  return (signals >> (SIGHUP - 1) & 1) != 0 && std::ranges::none_of(std::array{0, 1, 2}, [&](int stream) {
           return read_link(fmt::format("{}fd/{}", place, stream)).value_or("").starts_with("/dev/pts/");
         });
}

std::vector<Process> processes_in_terminal(pid_t session, pid_t front) {
  std::vector<Process> processes = all_processes();
  std::erase_if(processes, [&](const Process& process) {
    return process.session != session || (process.group != session && process.group != front) ||
           is_protected(process);
  });
  return processes;
}

/// Invalid when the process has ended. Its id may have passed to a stranger since it was listed.
Descriptor open_listed(pid_t id, unsigned long long start_time) {
  Descriptor process = open_process(id);
  const auto now = read_process(id);
  return now && now->start_time == start_time ? std::move(process) : Descriptor();
}

/// False when it runs as another user, and so can't be signalled.
bool signal_listed(const Process& process, int signal) {
  const Descriptor handle = open_listed(process.id, process.start_time);
  if (!handle || syscall(SYS_pidfd_send_signal, handle.get(), signal, nullptr, 0) == 0 || errno != EPERM)
    return true;
  pollfd end{handle.get(), POLLIN, 0};
  return poll(&end, 1, 0) == 1;  // nobody has reaped it yet
}

std::chrono::milliseconds processor_time(const Process& process) {
  return std::chrono::milliseconds(10 * (process.user_time + process.system_time));
}

void wait_for_end(const Descriptor& process, std::chrono::steady_clock::time_point until) {
  Poller poller;
  poller.watch(process.get(), true, false);
  while (poller.wait(until).empty() && std::chrono::steady_clock::now() < until) {
  }
}

/// As sudo does: we may signal it.
bool works_as_another_user(const Process& process) {
  struct stat info;
  return stat(fmt::format("/proc/{}", process.id).c_str(), &info) == 0 && info.st_uid != geteuid();
}

// Who has started them for us passes on what it is asked itself.
void have_ended(const std::vector<Process>& strangers, const std::vector<Process>& all) {
  for (const Process& process : all)
    if (works_as_another_user(process))
      for (const int signal : {SIGTERM, SIGCONT}) signal_listed(process, signal);
  const auto until = std::chrono::steady_clock::now() + std::chrono::milliseconds(500);
  for (const Process& stranger : strangers)
    if (const Descriptor process = open_listed(stranger.id, stranger.start_time))
      wait_for_end(process, until);
}

}  // namespace

// The C library's own functions for this can't be linked from C++ before glibc 2.37.
Descriptor open_process(pid_t process) {
  return Descriptor(static_cast<int>(syscall(SYS_pidfd_open, process, 0)));
}

void send_signal(const Descriptor& process, int signal) {
  syscall(SYS_pidfd_send_signal, process.get(), signal, nullptr, 0);
}

unsigned long long process_start_time(pid_t process) {
  const auto found = read_process(process);
  return found ? found->start_time : 0;
}

bool has_others_in_front(pid_t process) {
  const auto found = read_process(process);
  return found && found->front > 0 && found->front != found->group;
}

void kill_children(std::string_view name) {
  for (const Process& process : all_processes())
    if (process.parent == getpid() &&
        read_file(fmt::format("/proc/{}/comm", process.id)).value_or("") == fmt::format("{:.15}\n", name))
      signal_listed(process, SIGKILL);
}

void ProcessTree::ask_to_end() {
  const bool in_terminal = others_ == EndsWith::terminal;
  if (const auto shell = in_terminal ? read_process(root_) : std::nullopt) {
    front_ = shell->front;
    asked_at_ = processor_time(*shell);
  }
  known_.clear();
  for (const Process& process :
       in_terminal ? processes_in_terminal(root_, front_) : processes_below(root_, {}))
    known_.emplace_back(process.id, process.start_time);
  if (in_terminal) return;
  // Who is suspended hears the one only with the other.
  for (const int signal : {SIGTERM, SIGCONT}) ::kill(-root_, signal);
}

void ProcessTree::wait_until(std::chrono::steady_clock::time_point until) const {
  for (const auto& [id, start_time] : known_) {
    const auto now = read_process(id);
    // A zombie has ended. What may be left of it, such as a thread that waits for a dead disk, can't be
    // helped.
    if (!now || now->session != root_ || now->state == 'Z') continue;
    if (const Descriptor process = open_listed(id, start_time)) wait_for_end(process, until);
  }
}

bool ProcessTree::is_held_up(std::chrono::milliseconds time) const {
  const auto shell = others_ == EndsWith::terminal ? read_process(root_) : std::nullopt;
  return shell && shell->state == 'R' && processor_time(*shell) - asked_at_ < time;
}

bool ProcessTree::kill() {
  const bool in_terminal = others_ == EndsWith::terminal;
  if (others_ == EndsWith::nobody) {
    const auto root = read_process(root_);
    if (!root || root->state == 'Z') return true;
  }
  // A stopped process starts no others, so the list is complete once nothing new appears in it.
  if (!in_terminal) ::kill(-root_, SIGSTOP);
  std::set<std::pair<pid_t, unsigned long long>> stopped;
  std::vector<Process> processes, strangers;
  for (size_t before = SIZE_MAX; before != stopped.size();) {
    before = stopped.size();
    processes = in_terminal ? processes_in_terminal(root_, front_) : processes_below(root_, known_);
    for (const Process& process : processes)
      if (stopped.emplace(process.id, process.start_time).second && !signal_listed(process, SIGSTOP))
        strangers.push_back(process);
  }
  if (!strangers.empty()) have_ended(strangers, processes);
  bool reached_all = true;
  for (const Process& process : processes) reached_all = signal_listed(process, SIGKILL) && reached_all;
  if (!in_terminal) ::kill(-root_, SIGKILL);
  return reached_all;
}

}  // namespace corvid
