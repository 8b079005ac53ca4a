// When this program is killed, the system ends its children, but not what those have started. A guard, a
// second process of the same program or of a lighter one, then does that. It starts with the first child.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <string>

#include "os/process_tree.h"

namespace corvid {

/// Call it first in `main`. In the guard it never returns; anywhere else it makes children be guarded. What
/// is slow to load names another program as the guard, which calls this as well.
void guard_children(int argument_count, char** arguments, std::string guard_program = "/proc/self/exe");

/// Starts the guard if none runs yet. Less than 0 when there is none.
int pipe_to_guard();
/// For a new process, before it becomes its program: were its parent to tell, both could be killed first.
/// When the parent has gone, the process gets SIGTERM and this time to end. False when no guard hears it.
bool tell_guard_of_start(int pipe, std::chrono::milliseconds grace, EndsWith others);
/// For whoever reaps a child.
void tell_guard_of_end(pid_t child);

}  // namespace corvid
