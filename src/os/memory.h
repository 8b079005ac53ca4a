// How the program takes memory from the system.
#pragma once

namespace corvid {

/// From now on blocks above 1 MiB go back to the system as soon as they are freed. The allocator would
/// get used to them and keep their room: after a hundred requests of a long conversation, several times
/// what it holds.
void return_large_blocks();

}  // namespace corvid
