// Watching a process, and ending it together with all that it started.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <string_view>
#include <utility>
#include <vector>

#include "os/descriptor.h"

namespace corvid {

/// Becomes readable, and stays so, once the process has ended.
Descriptor open_process(pid_t process);
/// Never reaches another process that has got the same id since.
void send_signal(const Descriptor& process, int signal);

/// Tells a process from a later one with the same id. 0 when there is none.
unsigned long long process_start_time(pid_t process);

/// Whether its terminal has another group of processes in front, as a shell's does while that runs a program.
bool has_others_in_front(pid_t process);

/// Kills this program's own children of that name, of which the system keeps 15 characters.
void kill_children(std::string_view name);

/// Who ends with a process that has to end.
enum class EndsWith : uint8_t {
  all,       // that it has started, in whatever sessions
  terminal,  // its own group and the one in front, as when a window is closed, but for what `nohup` protects
  nobody,    // unless it doesn't end by itself: then all do
};

/// A process, its session, and all that they have started, in whatever sessions. Processes whose parent has
/// ended belong to it as long as anyone of their session does.
class ProcessTree {
 public:
  /// `root` leads a session and must not have been reaped: until then its id can't belong to anyone else.
  explicit ProcessTree(pid_t root, EndsWith others = EndsWith::all) : root_(root), others_(others) {}

  /// Sends SIGTERM to the root's group; a terminal is to hang up instead. Notes before who belongs to the
  /// tree: who ends may be the last one to show that others do.
  void ask_to_end();
  /// Until those of the root's own session have ended who were remembered. Nobody has asked the others.
  void wait_until(std::chrono::steady_clock::time_point until) const;
  /// Whether a terminal's shell wants to run, and has had less processor time than this since it was asked.
  /// Only it knows which of its jobs are to end with it.
  bool is_held_up(std::chrono::milliseconds time) const;
  /// False when programs of other users are left, which can't be ended. Only for them it takes half a second.
  bool kill();

 private:
  pid_t root_;
  EndsWith others_;
  pid_t front_ = 0;                                          // the terminal's group in front
  std::chrono::milliseconds asked_at_{0};                    // the shell's processor time until then
  std::vector<std::pair<pid_t, unsigned long long>> known_;  // with their start times
};

}  // namespace corvid
