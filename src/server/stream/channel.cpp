#include "server/stream/channel.h"

#include <numeric>

#include "base/time.h"
#include "os/memory.h"

namespace corvid::server {
namespace {

constexpr uint64_t entry_overhead = 16;
constexpr uint64_t large_ring = 4 << 20;
constexpr size_t max_snapshots = 64;

std::string_view resume_text(ResumeMode mode) {
  constexpr std::string_view texts[] = {"offset", "seq", "version", "all"};
  return texts[static_cast<size_t>(mode)];
}

}  // namespace

StreamChannel::StreamChannel(std::string name, const ChannelKind& kind, uint64_t ring_maximum,
                             std::unique_ptr<EventSource> source, StreamLosses& losses,
                             std::function<void(int64_t)> on_growth)
    : name_(std::move(name)),
      kind_(kind),
      source_(std::move(source)),
      losses_(losses),
      on_growth_(std::move(on_growth)),
      created_at_(now_ms()),
      ring_({.initial = kind.first_ring, .maximum = ring_maximum}) {}

Result<> StreamChannel::start() {
  return tasks_.start("channel source", [this] {
    source_->run(*this, tasks_.token());
    source_over_ = true;
  });
}

void StreamChannel::publish(std::string payload, ReplayPosition position, const std::function<void()>& told) {
  int64_t growth = 0;
  {
    const std::lock_guard lock(mutex_);
    told();
    if (removed_) return;
    growth = tell(make_entry(payload, std::move(position)));
  }
  on_growth_(growth);
}

void StreamChannel::publish_growth(Growth growth) {
  int64_t ring_growth = 0;
  {
    const std::lock_guard lock(mutex_);
    if (removed_) return;
    const uint64_t seq = ++last_seq_;
    auto write = [this, seq, write_all = std::move(growth.write_all)] {
      return event_frame(name_, seq, write_all());
    };
    ring_growth = tell({.frame = {event_frame(name_, seq, growth.news), std::move(write)},
                        .size = growth.size + entry_overhead,
                        .seq = seq});
  }
  on_growth_(ring_growth);
}

// Returns by how many bytes the ring has changed.
int64_t StreamChannel::tell(Entry entry) {
  const int64_t growth = ring_.append(std::move(entry));
  for (auto& [connection, subscriber] : subscribers_) give(subscriber, ring_.entries().back());
  return growth;
}

StreamChannel::Entry StreamChannel::make_entry(std::string_view payload, ReplayPosition position) {
  const uint64_t seq = ++last_seq_;
  return {.position = std::move(position),
          .frame = event_frame(name_, seq, payload),
          .size = payload.size() + entry_overhead,
          .seq = seq};
}

void StreamChannel::give(Subscriber& subscriber, const Entry& entry) {
  const FrameText& frame = entry.frame.text(subscriber.brief);
  if (subscriber.outbox->offer(frame, entry.seq, subscriber.events)) return;
  ++losses_.dropped_events;
  if (!kind_.tells_gaps) subscriber.outbox->cut_off(1013, "slow_consumer");
}

bool StreamChannel::counts_offsets(const StreamCursor& cursor) const {
  return kind_.resume == ResumeMode::offset && !cursor.is_seq;
}

uint64_t StreamChannel::position_of(const Entry& entry, const StreamCursor& cursor) const {
  const auto* offset = std::get_if<uint64_t>(&entry.position);
  return counts_offsets(cursor) && offset ? *offset : entry.seq;
}

// Where the oldest event stands that is kept, or the beginning while none is lost. Who had less begins anew.
uint64_t StreamChannel::oldest_cursor(const StreamCursor& cursor) const {
  const Entry* oldest = ring_.newest_lost() ? &ring_.entries().front() : &begin_;
  return std::max(position_of(begin_, cursor), position_of(*oldest, cursor));
}

uint64_t StreamChannel::newest_cursor(const StreamCursor& cursor) const {
  if (!counts_offsets(cursor)) return last_seq_;
  return ring_.entries().empty() ? oldest_cursor(cursor) : position_of(ring_.entries().back(), cursor);
}

// Nothing when the listener has to begin anew.
std::optional<StreamChannel::Missed> StreamChannel::find_missed(const StreamCursor& cursor) {
  if (kind_.resume == ResumeMode::all) return missed_behind(0, {.is_seq = true});
  if (!cursor.given() || begin_.seq == 0) return std::nullopt;
  if (kind_.resume == ResumeMode::version && !cursor.is_seq) {
    const auto snapshot = source_->snapshot();
    const auto& seen = cursor.position;
    const auto is_seen = [&](const auto& version) {
      const auto* same_type = std::get_if<std::decay_t<decltype(version)>>(&seen);
      return same_type && *same_type == version;
    };
    if (snapshot.empty() || !std::visit(is_seen, snapshot.front().position)) return std::nullopt;
    return Missed{};
  }
  const auto* seen = std::get_if<uint64_t>(&cursor.position);
  if (!seen) return Missed{};
  // Positions of an earlier channel of this name say nothing about this one.
  if (*seen > newest_cursor(cursor)) return std::nullopt;
  const auto cut_in = [&](const auto& snapshot) {
    return *seen >= snapshot.first && *seen < snapshot.second;
  };
  if (!counts_offsets(cursor) && std::ranges::any_of(snapshots_, cut_in)) return std::nullopt;
  if (*seen < oldest_cursor(cursor)) return Missed{.too_old = true};
  Missed missed = missed_behind(*seen, cursor);
  const auto add_size = [](size_t sum, const FrameText& frame) { return sum + frame->size(); };
  const size_t size = std::accumulate(missed.frames.begin(), missed.frames.end(), size_t{0}, add_size);
  if (cursor.brief && size > kind_.largest_backlog) return Missed{.too_old = true};
  return missed;
}

StreamChannel::Missed StreamChannel::missed_behind(uint64_t seen, const StreamCursor& cursor) const {
  Missed missed;
  const Entry* lost = ring_.newest_lost();
  uint64_t before = position_of(lost ? *lost : begin_, cursor);
  for (const Entry& entry : ring_.entries()) {
    const uint64_t position = position_of(entry, cursor);
    // What doesn't move the offset, such as an end, stands where the event before it stood.
    if (position > seen || (position == seen && position == before))
      missed.frames.push_back(entry.frame.text(cursor.brief));
    before = position;
  }
  return missed;
}

// The ring stays as it is, for those who come back.
std::vector<FrameText> StreamChannel::begin_anew() {
  std::vector<FrameText> frames;
  Entry last;
  for (EventSource::Item& item : source_->snapshot()) {
    last = make_entry(item.payload, std::move(item.position));
    frames.push_back(last.frame.text(false));
  }
  last.frame = {};
  if (begin_.seq == 0) begin_ = last;
  // Who was cut off in the middle of it has to begin anew once more.
  if (frames.size() > 1) snapshots_.emplace_back(last_seq_ - frames.size() + 1, last_seq_);
  if (snapshots_.size() > max_snapshots) {
    begin_.seq = std::max(begin_.seq, snapshots_.front().second);
    snapshots_.pop_front();
  }
  return frames;
}

StreamChannel::Subscription StreamChannel::subscribe(uint64_t connection,
                                                     const std::shared_ptr<Outbox>& outbox,
                                                     const StreamCursor& cursor) {
  const std::lock_guard lock(mutex_);
  if (removed_) return Subscription::channel_removed;
  if (subscribers_.contains(connection)) return Subscription::already_made;
  auto missed = find_missed(cursor);
  if (missed && missed->too_old) {
    ++losses_.gaps;
    outbox->send(cursor_too_old_frame(name_, oldest_cursor(cursor), newest_cursor(cursor)));
    return Subscription::cursor_too_old;
  }
  // Before anything that is published from now on.
  outbox->send(missed ? std::move(missed->frames) : begin_anew());
  Outbox::Events events{.channel = name_, .tells_gaps = kind_.tells_gaps};
  if (cursor.brief) events.largest_backlog = kind_.largest_backlog;
  subscribers_.emplace(connection,
                       Subscriber{outbox, std::make_shared<Outbox::Events>(std::move(events)), cursor.brief});
  ++subscriptions_;
  return Subscription::made;
}

void StreamChannel::unsubscribe(uint64_t connection) {
  const std::lock_guard lock(mutex_);
  const auto left = subscribers_.extract(connection);
  if (left) left.mapped().outbox->take_back(left.mapped().events);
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
  // They were small pieces, which would stay with the program for good.
  if (freed >= large_ring) return_small_blocks();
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
