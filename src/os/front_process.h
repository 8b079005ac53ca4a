// The process that was started waits in front of the one that is the program, because of a duty and a fault.
//
// Linux keeps a process until its last thread has ended, and none ends that waits for a network disk which
// answers no more. The shell that started the program would wait as long: the process in front leaves in
// time. And the first process of a container becomes the parent of all orphans, which stay as zombies until
// it reaps them.
#pragma once

#include <chrono>

namespace corvid {

/// Call it in `main`, before any thread starts: it returns in a new process. The old one passes signals on
/// and ends as the new one does. If it is killed, the new one is killed with it.
void go_on_behind_front();

/// Ends the program when that time is over, whatever it is doing then, with status 0.
void end_at_latest_in(std::chrono::milliseconds time);
/// Ends it without waiting for threads, which may use what a usual end would clean up.
[[noreturn]] void end_now(int status);

}  // namespace corvid
