// Watching a process, and ending it together with all that it started.
#pragma once

#include <sys/types.h>

#include "os/descriptor.h"

namespace corvid {

/// Becomes readable, and stays so, once the process has ended.
Descriptor open_process(pid_t process);
/// Never reaches another process that has got the same id since.
void send_signal(const Descriptor& process, int signal);

/// Tells a process from a later one with the same id. 0 when there is none.
unsigned long long process_start_time(pid_t process);

/// Kills a child of ours, its process group and session, and all their descendants. The child must
/// not have been reaped: until then its id, also as a group's, can't belong to anyone else.
void kill_process_tree(pid_t child);

}  // namespace corvid
