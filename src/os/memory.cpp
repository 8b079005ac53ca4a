/*
 * Limits the allocator to one pool, which all threads share.
 */
#include "os/memory.h"

#include <malloc.h>

namespace corvid {

void share_memory_pool() {
  mallopt(M_ARENA_MAX, 1);
}

}  // namespace corvid
