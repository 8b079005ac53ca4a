#include "server/stream/channel.h"

#include "base/time.h"

namespace corvid::server {
namespace {

constexpr uint64_t entry_overhead = 16;

std::optional<uint64_t> number_in(const Json& json) {
  if (json.is_uint64()) return json.get_uint64();
  if (json.is_int64() && json.get_int64() >= 0) return json.get_int64();
  return std::nullopt;
}

std::string_view resume_text(ResumeMode mode) {
  constexpr std::string_view texts[] = {"offset", "seq", "version", "all"};
  return texts[static_cast<size_t>(mode)];
}

}  // namespace

StreamChannel::StreamChannel(std::string name, const ChannelKind& kind, uint64_t ring_maximum,
                             std::unique_ptr<ChannelSource> source, StreamLosses& losses,
                             std::function<void(int64_t)> on_growth)
    : name_(std::move(name)),
      kind_(kind),
      source_(std::move(source)),
      losses_(losses),
      on_growth_(std::move(on_growth)),
      created_at_(now_ms()),
      ring_({.initial = kind.initial_ring, .maximum = ring_maximum}) {}

void StreamChannel::start() {
  tasks_.start("channel source", [this] { source_->run(*this, tasks_.token()); });
}

void StreamChannel::publish(std::string payload, ReplayPosition position) {
  int64_t growth = 0;
  {
    const std::lock_guard lock(mutex_);
    if (removed_) return;
    growth = append(payload, std::move(position), /*snapshot=*/false);
    for (auto& [connection, subscriber] : subscribers_) give(subscriber, ring_.entries().back());
  }
  on_growth_(growth);
}

int64_t StreamChannel::append(std::string_view payload, ReplayPosition position, bool snapshot) {
  const uint64_t seq = ++last_seq_;
  return ring_.append({.position = std::move(position),
                       .frame = std::make_shared<const std::string>(event_frame(name_, seq, payload)),
                       .size = payload.size() + entry_overhead,
                       .seq = seq,
                       .snapshot = snapshot});
}

void StreamChannel::give(Subscriber& subscriber, const ReplayRing::Entry& entry) {
  if (subscriber.missed_from) {
    const auto gap = std::make_shared<const std::string>(
        lost_events_frame(name_, *subscriber.missed_from, subscriber.missed_to));
    if (subscriber.outbox->offer(gap, subscriber.waiting)) subscriber.missed_from.reset();
  }
  if (!subscriber.missed_from && subscriber.outbox->offer(entry.frame, subscriber.waiting)) return;
  ++losses_.dropped_events;
  if (!kind_.tells_gaps) return subscriber.outbox->cut_off(1013, "slow_consumer");
  if (!subscriber.missed_from) subscriber.missed_from = entry.seq;
  subscriber.missed_to = entry.seq;
}

uint64_t StreamChannel::position_of(const ReplayRing::Entry& entry) const {
  const auto* offset = std::get_if<uint64_t>(&entry.position);
  return kind_.resume == ResumeMode::offset && offset ? *offset : entry.seq;
}

// The events behind the cursor; nothing when the listener has to begin anew.
std::optional<std::vector<FrameText>> StreamChannel::find_missed(const Json* cursor, bool& too_old) {
  if (kind_.resume == ResumeMode::all) {
    std::vector<FrameText> all;
    for (const ReplayRing::Entry& entry : ring_.entries()) all.push_back(entry.frame);
    return all;
  }
  const bool is_text = cursor && cursor->is_string();
  const auto number = cursor ? number_in(*cursor) : std::nullopt;
  if (ring_.entries().empty() || !(is_text || number)) return std::nullopt;
  std::vector<FrameText> missed;
  if (kind_.resume == ResumeMode::version) {
    const auto snapshot = source_->snapshot();
    if (snapshot.empty()) return std::nullopt;
    const ReplayPosition seen =
        is_text ? ReplayPosition(std::string(cursor->get_string())) : ReplayPosition(*number);
    return seen == snapshot.front().position ? std::optional(missed) : std::nullopt;
  }
  if (is_text) return missed;
  const uint64_t seen = *number;
  // Numbers of an earlier channel of this name say nothing about this one.
  if (kind_.resume == ResumeMode::seq && seen > last_seq_) return std::nullopt;
  const auto* lost = ring_.newest_lost();
  too_old = seen < position_of(ring_.entries().front()) || (lost && seen < position_of(*lost));
  for (const ReplayRing::Entry& entry : ring_.entries())
    if (position_of(entry) > seen) missed.push_back(entry.frame);
  return missed;
}

std::vector<FrameText> StreamChannel::begin_anew(int64_t& growth) {
  growth -= static_cast<int64_t>(ring_.clear());
  std::vector<FrameText> frames;
  for (ChannelSource::Item& item : source_->snapshot()) {
    growth += append(item.payload, std::move(item.position), /*snapshot=*/true);
    frames.push_back(ring_.entries().back().frame);
  }
  return frames;
}

StreamChannel::Subscription StreamChannel::subscribe(uint64_t connection,
                                                     const std::shared_ptr<Outbox>& outbox,
                                                     const Json* cursor) {
  int64_t growth = 0;
  {
    const std::lock_guard lock(mutex_);
    if (removed_) return Subscription::channel_removed;
    if (subscribers_.contains(connection)) return Subscription::already_made;
    bool too_old = false;
    auto frames = find_missed(cursor, too_old);
    if (too_old) {
      ++losses_.gaps;
      outbox->send(cursor_too_old_frame(name_, position_of(ring_.entries().front()),
                                        position_of(ring_.entries().back())));
      return Subscription::cursor_too_old;
    }
    if (!frames) frames = begin_anew(growth);
    // Before anything that is published from now on.
    outbox->send(*std::move(frames));
    subscribers_.emplace(connection, Subscriber{.outbox = outbox});
    ++subscriptions_;
  }
  on_growth_(growth);
  return Subscription::made;
}

void StreamChannel::unsubscribe(uint64_t connection) {
  const std::lock_guard lock(mutex_);
  subscribers_.erase(connection);
}

bool StreamChannel::remove_if_unused() {
  const std::lock_guard lock(mutex_);
  if (subscribers_.empty()) removed_ = true;
  return removed_;
}

void StreamChannel::remove() {
  uint64_t freed = 0;
  {
    const std::lock_guard lock(mutex_);
    removed_ = true;
    subscribers_.clear();
    freed = ring_.clear();
  }
  on_growth_(-static_cast<int64_t>(freed));
  tasks_.cancel();
  tasks_.wait();
}

std::vector<uint64_t> StreamChannel::subscribers() const {
  const std::lock_guard lock(mutex_);
  std::vector<uint64_t> connections;
  for (const auto& [connection, subscriber] : subscribers_) connections.push_back(connection);
  return connections;
}

uint64_t StreamChannel::trim(uint64_t divisor) {
  const std::lock_guard lock(mutex_);
  return ring_.trim(divisor == 0 ? 0 : ring_.capacity() / divisor);
}

void StreamChannel::shrink_if_quiet(std::chrono::steady_clock::time_point now) {
  const std::lock_guard lock(mutex_);
  ring_.shrink_if_quiet(now);
}

Json StreamChannel::info() const {
  const std::lock_guard lock(mutex_);
  return {{"channel", name_},
          {"kind", kind_.name},
          {"resume", resume_text(kind_.resume)},
          {"seq", last_seq_},
          {"subscribers", subscribers_.size()},
          {"ringBytes", ring_.bytes()},
          {"ringCapacity", ring_.capacity()},
          {"ringEvents", ring_.entries().size()},
          {"evicted", ring_.evicted()},
          {"connectedAt", created_at_}};
}

}  // namespace corvid::server
