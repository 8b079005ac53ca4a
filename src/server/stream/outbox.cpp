#include "server/stream/outbox.h"

namespace corvid::server {

constexpr size_t max_events = 256;
constexpr size_t max_frames = 1024;

bool Outbox::offer(const FrameText& frame, const WaitingEvents& waiting) {
  const std::lock_guard lock(mutex_);
  if (last_) return true;  // nobody will miss it
  if (*waiting >= max_events || frames_.size() >= max_frames) return false;
  ++*waiting;
  frames_.push_back({{Kind::text, frame}, waiting});
  changed_.notify_one();
  return true;
}

void Outbox::send(std::vector<FrameText> frames) {
  const std::lock_guard lock(mutex_);
  if (last_) return;
  for (FrameText& frame : frames) frames_.push_back({{Kind::text, std::move(frame)}, nullptr});
  changed_.notify_one();
}

void Outbox::send(std::string frame, Kind kind) {
  const std::lock_guard lock(mutex_);
  if (last_) return;
  frames_.push_back({{kind, std::make_shared<const std::string>(std::move(frame))}, nullptr});
  changed_.notify_one();
}

void Outbox::cut_off(uint16_t code, std::string reason) {
  {
    const std::lock_guard lock(mutex_);
    if (last_) return;
    frames_.clear();
    last_ = Item{Kind::close, std::make_shared<const std::string>(std::move(reason)), code};
    changed_.notify_one();
  }
  cut_.cancel();
}

void Outbox::finish() {
  const std::lock_guard lock(mutex_);
  if (!last_) last_ = Item{Kind::close, std::make_shared<const std::string>()};
  changed_.notify_one();
}

Outbox::Item Outbox::next() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return last_ || !frames_.empty(); });
  if (frames_.empty()) return *last_;
  Waiting first = std::move(frames_.front());
  frames_.pop_front();
  if (first.events) --*first.events;
  return std::move(first.item);
}

}  // namespace corvid::server
