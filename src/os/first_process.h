// The first process of a container has a duty that no other has: orphans become its children, and stay as
// zombies until it reaps them.
#pragma once

namespace corvid {

/// Call it at the start of `main`. As the first process it goes on in a new one; the old one reaps whoever
/// ends, passes signals on and ends with the new one's status. Otherwise it does nothing.
void leave_orphans_to_first_process();

}  // namespace corvid
