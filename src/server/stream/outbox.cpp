#include "server/stream/outbox.h"

namespace corvid::server {

constexpr size_t max_events = 256;
constexpr size_t max_frames = 1024;
constexpr size_t max_bytes = 16 << 20;

// Whoever is woken needs the lock at once, so it is given back first.
class Outbox::Change {
 public:
  explicit Change(Outbox& outbox) : outbox_(outbox), lock_(outbox.mutex_) {}
  ~Change() {
    const bool wakes = std::exchange(outbox_.wakes_, false);
    lock_.unlock();
    if (wakes) outbox_.wake();
  }

 private:
  Outbox& outbox_;
  std::unique_lock<std::mutex> lock_;
};

// Whether there would still be room if the limits were so many times lower.
bool Outbox::has_room(const Events& events, size_t share) const {
  return events.waiting < max_events / share && events.waiting_bytes <= events.largest_backlog / share &&
         frames_.size() < max_frames / share && event_bytes_ < max_bytes / share;
}

bool Outbox::offer(const FrameText& frame, uint64_t seq, const std::shared_ptr<Events>& events) {
  const Change change(*this);
  if (last_) return true;  // nobody will miss it
  const bool fits = events->waiting == 0 || events->waiting_bytes + frame->size() <= events->largest_backlog;
  if (!events->missed_from && fits && has_room(*events, 1)) {
    ++events->waiting;
    events->waiting_bytes += frame->size();
    event_bytes_ += frame->size();
    add(frame, events);
    return true;
  }
  if (events->tells_gaps) {
    if (!events->missed_from) {
      events->missed_from = seq;
      behind_.push_back(events);
    }
    events->missed_to = seq;
  }
  return false;
}

void Outbox::take_back(const std::shared_ptr<Events>& events) {
  const std::lock_guard lock(mutex_);
  std::erase(behind_, events);
  std::erase_if(frames_, [&](const Waiting& waiting) {
    if (waiting.events != events) return false;
    bytes_ -= waiting.text->size();
    event_bytes_ -= waiting.text->size();
    return true;
  });
  events->waiting = events->waiting_bytes = 0;
  taken_.notify_all();
}

// Only once half is free: a gap for each event would leave no room for the events.
void Outbox::tell_gaps() {
  std::erase_if(behind_, [&](const std::shared_ptr<Events>& events) {
    if (!has_room(*events, 2)) return false;
    add(std::make_shared<const std::string>(
        lost_events_frame(events->channel, *events->missed_from, events->missed_to)));
    events->missed_from.reset();
    return true;
  });
}

void Outbox::add(FrameText text, std::shared_ptr<Events> events) {
  bytes_ += text->size();
  frames_.push_back({std::move(text), std::move(events)});
  changed();
}

void Outbox::changed() {
  added_.notify_one();
  if (std::exchange(asleep_, false)) wakes_ = true;
}

void Outbox::send(std::vector<FrameText> frames) {
  const Change change(*this);
  if (last_) return;
  for (FrameText& frame : frames) add(std::move(frame));
}

void Outbox::send(std::string frame) {
  const Change change(*this);
  if (!last_) add(std::make_shared<const std::string>(std::move(frame)));
}

void Outbox::send_if_soon(std::string frame) {
  const Change change(*this);
  if (!last_ && frames_.size() < max_frames) add(std::make_shared<const std::string>(std::move(frame)));
}

std::unique_lock<std::mutex> Outbox::wait_for_room() {
  std::unique_lock turn(answering_);
  std::unique_lock lock(mutex_);
  taken_.wait(lock, [&] { return last_ || (frames_.size() < max_frames && bytes_ < max_bytes); });
  return turn;
}

void Outbox::cut_off(uint16_t code, std::string reason) {
  const Change change(*this);
  if (last_ && code) return;
  frames_.clear();
  behind_.clear();
  bytes_ = event_bytes_ = 0;
  last_ = Message{Message::Kind::close, std::make_shared<const std::string>(std::move(reason)), code};
  asleep_ = true;  // it may be busy with a client that takes nothing
  changed();
  taken_.notify_all();
}

void Outbox::finish() {
  const Change change(*this);
  if (!last_) last_ = Message{Message::Kind::close};
  asleep_ = true;
  changed();
  taken_.notify_all();
}

bool Outbox::ending() const {
  const std::lock_guard lock(mutex_);
  return last_.has_value();
}

Outbox::Message Outbox::take_first() {
  if (frames_.empty()) return *last_;
  Waiting first = std::move(frames_.front());
  frames_.pop_front();
  bytes_ -= first.text->size();
  if (first.events) {
    --first.events->waiting;
    first.events->waiting_bytes -= first.text->size();
    event_bytes_ -= first.text->size();
  }
  if (!behind_.empty() && !last_) tell_gaps();
  taken_.notify_all();
  return {Message::Kind::text, std::move(first.text)};
}

std::optional<Outbox::Message> Outbox::take() {
  const std::lock_guard lock(mutex_);
  if (!frames_.empty() || last_) return take_first();
  asleep_ = true;
  return std::nullopt;
}

Outbox::Message Outbox::next() {
  std::unique_lock lock(mutex_);
  added_.wait(lock, [&] { return last_ || !frames_.empty(); });
  return take_first();
}

void Outbox::on_change(std::function<void()> wake) {
  const std::lock_guard lock(waking_);
  wake_ = std::move(wake);
}

void Outbox::wake() {
  const std::lock_guard lock(waking_);
  if (wake_) wake_();
}

}  // namespace corvid::server
