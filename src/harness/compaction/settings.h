// When a conversation is shortened by itself, and how far.
#pragma once

#include <cstdint>

namespace corvid {

struct CompactionSettings {
  bool enabled = true;                 // every automatic compaction looks at it first, also during a run
  int64_t reserve_tokens = 16384;      // of the model's window, kept free for the reply
  int64_t keep_recent_tokens = 20000;  // of the conversation, kept as they are
};

}  // namespace corvid
