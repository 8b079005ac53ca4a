#include "server/stream/outbox.h"

namespace corvid::server {

constexpr size_t max_events = 256;
constexpr size_t max_frames = 1024;
constexpr size_t max_bytes = 16 << 20;  // before further answers wait

bool Outbox::offer(const FrameText& frame, const WaitingEvents& waiting) {
  const std::lock_guard lock(mutex_);
  if (last_) return true;  // nobody will miss it
  if (*waiting >= max_events || frames_.size() >= max_frames) return false;
  ++*waiting;
  add({Kind::text, frame}, waiting);
  return true;
}

void Outbox::add(Item item, WaitingEvents events) {
  bytes_ += item.text->size();
  frames_.push_back({std::move(item), std::move(events)});
  changed_.notify_one();
}

void Outbox::send(std::vector<FrameText> frames) {
  const std::lock_guard lock(mutex_);
  if (last_) return;
  for (FrameText& frame : frames) add({Kind::text, std::move(frame)});
}

void Outbox::send(std::string frame) {
  const std::lock_guard lock(mutex_);
  if (!last_) add({Kind::text, std::make_shared<const std::string>(std::move(frame))});
}

void Outbox::send_control(Kind kind, std::string data) {
  const std::lock_guard lock(mutex_);
  if (last_ || frames_.size() >= max_frames) return;
  add({kind, std::make_shared<const std::string>(std::move(data))});
}

void Outbox::wait_for_room() {
  std::unique_lock lock(mutex_);
  taken_.wait(lock, [&] { return last_ || (frames_.size() < max_frames && bytes_ < max_bytes); });
}

void Outbox::cut_off(uint16_t code, std::string reason) {
  {
    const std::lock_guard lock(mutex_);
    if (last_) return;
    frames_.clear();
    last_ = Item{Kind::close, std::make_shared<const std::string>(std::move(reason)), code};
    changed_.notify_one();
    taken_.notify_all();
  }
  cut_.cancel();
}

void Outbox::finish() {
  const std::lock_guard lock(mutex_);
  if (!last_) last_ = Item{Kind::close, std::make_shared<const std::string>()};
  changed_.notify_one();
  taken_.notify_all();
}

Outbox::Item Outbox::next() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return last_ || !frames_.empty(); });
  if (frames_.empty()) return *last_;
  Waiting first = std::move(frames_.front());
  frames_.pop_front();
  if (first.events) --*first.events;
  bytes_ -= first.item.text->size();
  taken_.notify_all();
  return std::move(first.item);
}

}  // namespace corvid::server
