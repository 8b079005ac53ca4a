// One stream of events: its source, the newest of its events, and who listens.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/task.h"
#include "server/stream/kind.h"
#include "server/stream/outbox.h"
#include "server/stream/ring.h"

namespace corvid::server {

/// Counted over all channels.
struct StreamLosses {
  std::atomic<uint64_t> dropped_events = 0;  // that a listener couldn't take in time
  std::atomic<uint64_t> gaps = 0;            // clients that came back too late
};

/// Where a client says that it was, and how it goes on from there.
struct StreamCursor {
  std::variant<std::monostate, uint64_t, std::string> position = {};
  bool is_seq = false;  // the number of an event, whatever else clients of this kind resume by
  /// It wants no more than it needs: of what grows only what is new, of a long backlog only the end.
  bool brief = false;

  bool given() const { return position.index() != 0; }
};

class StreamChannel final : public EventSink {
 public:
  /// `on_growth` hears by how many bytes the ring has changed, outside of the channel's lock.
  StreamChannel(std::string name, const ChannelKind& kind, uint64_t ring_maximum,
                std::unique_ptr<EventSource> source, StreamLosses& losses,
                std::function<void(int64_t)> on_growth);
  Result<> start();

  const std::string& name() const { return name_; }
  const ChannelKind& kind() const { return kind_; }
  int64_t created_at() const { return created_at_; }  // milliseconds since 1970

  /// Gives the event to all who listen. Never waits for one of them.
  void publish(std::string payload, ReplayPosition position, const std::function<void()>& told) override;
  using EventSink::publish;
  void publish_growth(Growth growth) override;

  enum class Subscription : uint8_t {
    made,
    cursor_too_old,  // the client has been told; it isn't subscribed
    already_made,
    channel_removed,  // ask for the channel again
  };
  /// What the client has missed, or a snapshot, goes to its outbox first.
  Subscription subscribe(uint64_t connection, const std::shared_ptr<Outbox>& outbox,
                         const StreamCursor& cursor);
  void unsubscribe(uint64_t connection);

  /// True when nobody listens: nobody can from then on.
  bool remove_if_unused();
  /// True when the source has no more events.
  bool source_over() const { return source_over_; }
  bool outdated() const { return source_->outdated(); }
  /// Ends the source and forgets everything.
  void remove();

  /// The connections that listen.
  std::vector<uint64_t> subscribers() const;
  /// How many there have been.
  uint64_t subscriptions() const { return subscriptions_; }
  uint64_t trim(uint64_t divisor);  // of its capacity; 0: all that may go
  void shrink_if_quiet(std::chrono::steady_clock::time_point now);
  Json info() const;

 private:
  struct Subscriber {
    std::shared_ptr<Outbox> outbox;
    std::shared_ptr<Outbox::Events> events;
    bool brief;
  };
  using Entry = ReplayRing::Entry;
  struct Missed {
    bool too_old = false;
    std::vector<FrameText> frames = {};
  };

  // With mutex_ held.
  Entry make_entry(std::string_view payload, ReplayPosition position);
  int64_t tell(Entry entry);
  void give(Subscriber& subscriber, const Entry& entry);
  std::optional<Missed> find_missed(const StreamCursor& cursor);
  Missed missed_behind(uint64_t seen, const StreamCursor& cursor) const;
  std::vector<FrameText> begin_anew();
  bool counts_offsets(const StreamCursor& cursor) const;
  uint64_t position_of(const Entry& entry, const StreamCursor& cursor) const;
  uint64_t oldest_cursor(const StreamCursor& cursor) const;
  uint64_t newest_cursor(const StreamCursor& cursor) const;

  const std::string name_;
  const ChannelKind& kind_;
  const std::unique_ptr<EventSource> source_;
  StreamLosses& losses_;
  const std::function<void(int64_t)> on_growth_;
  const int64_t created_at_;
  mutable std::mutex mutex_;  // keeps numbers, the ring and what each listener gets in one order
  ReplayRing ring_;
  Entry begin_;                                          // the last that the first listener got at its start
  std::deque<std::pair<uint64_t, uint64_t>> snapshots_;  // first and last numbers of some that had several
  std::map<uint64_t, Subscriber> subscribers_;           // by connection
  std::atomic<uint64_t> subscriptions_ = 0;
  uint64_t last_seq_ = 0;
  bool removed_ = false;
  std::atomic<bool> source_over_ = false;
  TaskGroup tasks_;
};

}  // namespace corvid::server
