// The newest events of one channel, for clients that come back.
#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <vector>

#include "server/stream/frames.h"
#include "server/stream/source.h"

namespace corvid::server {

struct RingLimits {
  uint64_t initial;  // bytes; it grows when it is four fifths full, and shrinks when it is quiet
  uint64_t maximum;
};

/// Keeps the last event, whatever it weighs. Has no lock of its own.
class ReplayRing {
 public:
  struct Entry {
    ReplayPosition position = uint64_t{0};
    EventFrame frame = {};
    uint64_t size = 0;  // what it counts for
    uint64_t seq = 0;
  };

  explicit ReplayRing(const RingLimits& limits) : limits_(limits), capacity_(limits.initial) {}

  /// Returns by how many bytes the ring has grown, or shrunk.
  int64_t append(Entry entry);
  /// Forgets the oldest events beyond so many bytes. Returns how many it freed.
  uint64_t trim(uint64_t target);
  uint64_t clear();
  /// Halves the capacity after a quiet minute.
  void shrink_if_quiet(std::chrono::steady_clock::time_point now);

  const std::deque<Entry>& entries() const { return entries_; }
  /// The newest event that had to go for want of room; null when none had.
  const Entry* newest_lost() const { return lost_ ? &*lost_ : nullptr; }
  uint64_t bytes() const { return bytes_; }
  uint64_t capacity() const { return capacity_; }
  uint64_t evicted() const { return evicted_; }

 private:
  const RingLimits limits_;
  std::deque<Entry> entries_;
  std::optional<Entry> lost_;  // without its frame
  std::optional<std::chrono::steady_clock::time_point> quiet_since_;
  uint64_t bytes_ = 0;
  uint64_t capacity_;
  uint64_t evicted_ = 0;
};

}  // namespace corvid::server
