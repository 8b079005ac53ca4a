// How this process takes memory from the system.
#pragma once

namespace corvid {

/// Lets all threads share one pool. Otherwise each has its own, and a request that happens to run on
/// another thread than the last one fills fresh pages, which costs more than its work. Call it before the
/// first thread starts.
void share_memory_pool();

}  // namespace corvid
