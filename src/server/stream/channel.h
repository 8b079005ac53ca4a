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
#include "server/stream/outbox.h"
#include "server/stream/ring.h"

namespace corvid::server {

class StreamChannel;

/// Where a channel's events come from.
class ChannelSource {
 public:
  virtual ~ChannelSource() = default;

  struct Item {
    std::string payload;  // JSON
    ReplayPosition position = uint64_t{0};
  };
  /// What a new listener has to know first. Called under the channel's lock: it must not publish.
  virtual std::vector<Item> snapshot() = 0;
  /// Publishes events until there are no more or the token fires.
  virtual void run(StreamChannel& channel, const CancelToken& cancel) = 0;
};

/// What clients resume by: an event's number, the source's own offset or version, or nothing.
enum class ResumeMode : uint8_t { offset, seq, version, all };

/// A sort of channels. The rows are in sources.cpp.
struct ChannelKind {
  std::string_view name;  // what stands before the colon
  ResumeMode resume;
  uint64_t initial_ring;
  bool tells_gaps;                      // a client that can't keep up misses events; otherwise it is cut off
  std::chrono::seconds return_time{0};  // how long it waits for clients whose connection broke
  bool begins_anew = false;             // once over and left, for whoever comes without a cursor
};

/// Counted over all channels.
struct StreamLosses {
  std::atomic<uint64_t> dropped_events = 0;  // that a listener couldn't take in time
  std::atomic<uint64_t> gaps = 0;            // clients that came back too late
};

class StreamChannel {
 public:
  /// `on_growth` hears by how many bytes the ring has changed, outside of the channel's lock.
  StreamChannel(std::string name, const ChannelKind& kind, uint64_t ring_maximum,
                std::unique_ptr<ChannelSource> source, StreamLosses& losses,
                std::function<void(int64_t)> on_growth);
  void start();

  const std::string& name() const { return name_; }
  const ChannelKind& kind() const { return kind_; }
  int64_t created_at() const { return created_at_; }  // milliseconds since 1970

  /// Gives the event to all who listen. Never waits for one of them.
  void publish(std::string payload, ReplayPosition position = uint64_t{0});

  enum class Subscription : uint8_t {
    made,
    cursor_too_old,  // the client has been told; it isn't subscribed
    already_made,
    channel_removed,  // ask for the channel again
  };
  /// What the client has missed, or a snapshot, goes to its outbox first.
  Subscription subscribe(uint64_t connection, const std::shared_ptr<Outbox>& outbox, const Json* cursor);
  void unsubscribe(uint64_t connection);

  /// True when nobody listens: nobody can from then on.
  bool remove_if_unused();
  /// Ends the source and forgets everything.
  void remove();

  /// The source has said all that it will.
  bool is_over() const { return tasks_.running() == 0; }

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
    WaitingEvents waiting = std::make_shared<std::atomic<size_t>>(0);
    std::optional<uint64_t> missed_from = {};
    uint64_t missed_to = 0;
  };

  // With mutex_ held.
  int64_t append(std::string_view payload, ReplayPosition position, bool snapshot);
  void give(Subscriber& subscriber, const ReplayRing::Entry& entry);
  std::optional<std::vector<FrameText>> find_missed(const Json* cursor, bool& too_old);
  std::vector<FrameText> begin_anew(int64_t& growth);
  uint64_t position_of(const ReplayRing::Entry& entry) const;

  const std::string name_;
  const ChannelKind& kind_;
  const std::unique_ptr<ChannelSource> source_;
  StreamLosses& losses_;
  const std::function<void(int64_t)> on_growth_;
  const int64_t created_at_;
  mutable std::mutex mutex_;  // keeps numbers, the ring and what each listener gets in one order
  ReplayRing ring_;
  std::map<uint64_t, Subscriber> subscribers_;  // by connection
  std::atomic<uint64_t> subscriptions_ = 0;
  uint64_t last_seq_ = 0;
  bool removed_ = false;
  TaskGroup tasks_;
};

}  // namespace corvid::server
