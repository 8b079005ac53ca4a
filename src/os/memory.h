// How the program takes memory from the system and gives it back. Inline, because modules use it that link
// nothing of ours.
#pragma once

#include <malloc.h>

namespace corvid {

/// Lets all threads share three pools, and keeps 8 MiB of each that are free. With a pool for each thread,
/// requests would fill fresh pages, which costs more than to list thousands of sessions; with one, they would
/// wait for each other. Call it before the first thread starts.
inline void share_memory_pools() {
  mallopt(M_ARENA_MAX, 3);
  mallopt(M_TRIM_THRESHOLD, 8 << 20);
}

/// From now on blocks above 1 MiB go back as soon as they are freed. The allocator would get used to them
/// and keep their room: after a hundred requests of a long conversation, several times what it holds.
inline void return_large_blocks() {
  mallopt(M_MMAP_THRESHOLD, 1 << 20);
}

/// Gives back what was freed in smaller pieces.
inline void return_small_blocks() {
  malloc_trim(0);
}

}  // namespace corvid
