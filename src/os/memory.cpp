#include "os/memory.h"

#include <malloc.h>

namespace corvid {

void return_large_blocks() {
  mallopt(M_MMAP_THRESHOLD, 1 << 20);
}

}  // namespace corvid
