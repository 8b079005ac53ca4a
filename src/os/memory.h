// How the program gives memory back to the system. Inline, because modules use it that link nothing of ours.
#pragma once

#include <malloc.h>

namespace corvid {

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
