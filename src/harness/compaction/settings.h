// When a conversation is shortened by itself, and how far.
#pragma once

#include <cstdint>
#include <limits>

namespace corvid {

struct CompactionSettings {
  bool enabled = true;                 // every automatic compaction looks at it first, also during a run
  int64_t reserve_tokens = 16384;      // of the model's window, kept free for the reply
  int64_t keep_recent_tokens = 20000;  // of the conversation, kept as they are
  /// A long text that reaches into the recent part is kept with it, up to so many in all.
  int64_t most_kept_tokens = std::numeric_limits<int64_t>::max();
  /// Also what the last compaction has kept already. Where room is short, that was too much.
  bool keep_recent_again = false;
};

}  // namespace corvid
