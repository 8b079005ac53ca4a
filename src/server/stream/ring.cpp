#include "server/stream/ring.h"

#include <algorithm>

namespace corvid::server {

int64_t ReplayRing::append(Entry entry) {
  const uint64_t size = entry.size;
  bytes_ += size;
  entries_.push_back(std::move(entry));
  if (bytes_ > capacity_ * 8 / 10 && capacity_ < limits_.maximum)
    capacity_ = std::min(2 * capacity_, limits_.maximum);
  return static_cast<int64_t>(size) - static_cast<int64_t>(trim(capacity_));
}

uint64_t ReplayRing::trim(uint64_t target) {
  uint64_t freed = 0;
  while (bytes_ > target && entries_.size() > 1) {
    lost_ = std::move(entries_.front());
    entries_.pop_front();
    lost_->frame = {};
    bytes_ -= lost_->size;
    freed += lost_->size;
    ++evicted_;
  }
  return freed;
}

uint64_t ReplayRing::clear() {
  entries_.clear();
  lost_.reset();
  quiet_since_.reset();
  return std::exchange(bytes_, 0);
}

void ReplayRing::shrink_if_quiet(std::chrono::steady_clock::time_point now) {
  if (capacity_ <= limits_.initial || bytes_ * 4 > capacity_) return quiet_since_.reset();
  if (!quiet_since_) quiet_since_ = now;
  if (now - *quiet_since_ < std::chrono::minutes(1)) return;
  capacity_ = std::max(capacity_ / 2, limits_.initial);
  quiet_since_.reset();
}

}  // namespace corvid::server
