// All channels and all clients of the stream socket.
#pragma once

#include <atomic>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/guarded.h"
#include "base/result.h"
#include "base/task.h"
#include "server/stream/channel.h"
#include "server/stream/client.h"

namespace corvid::server {

/// From CORVID_STREAM_RING_BUDGET_BYTES and its like.
RingBudgets read_ring_budgets();

inline constexpr size_t max_connections_of_page = 8;

class StreamHub {
 public:
  using SharedChannel = std::shared_ptr<StreamChannel>;

  explicit StreamHub(const RingBudgets& budgets, std::span<const ChannelKind> kinds = channel_kinds);
  ~StreamHub() { shut_down(); }

  /// Gives the connection its number; nothing when its page has 8 already.
  std::optional<uint64_t> connect(StreamClient client, const std::shared_ptr<Outbox>& outbox);
  void disconnect(uint64_t connection);

  /// The number of a client that follows a channel without a stream socket.
  uint64_t new_listener();

  /// A channel's name: its kind, a colon and an id. The kind is null when there is none like that.
  struct ChannelName {
    const ChannelKind* kind;
    std::string id;
  };
  ChannelName read_name(const std::string& name) const;

  SharedChannel find(const std::string& name) const;
  /// Follows the channel of that name, which is made if need be: an agent is woken for it. What the client
  /// has to know first is in its outbox then. Null when it was told that its cursor is too old. May wait.
  Result<SharedChannel, SubscribeError> join(AppState& state, const std::string& name, uint64_t listener,
                                             const std::shared_ptr<Outbox>& outbox,
                                             const StreamCursor& cursor);

  enum class Farewell : uint8_t { final, may_return };
  /// The client listens no more. A channel without listeners goes, but many kinds wait a while for a client
  /// that may return. May wait for the source's end.
  void leave(const SharedChannel& channel, uint64_t listener, Farewell farewell);
  /// Says goodbye to all clients, and ends all channels. Takes in no more.
  void shut_down();

  // For the debug view.

  struct ConnectionInfo {
    uint64_t id;
    StreamClient client;
    int64_t opened_at;  // milliseconds since 1970
  };
  std::vector<ConnectionInfo> connections() const;
  std::vector<SharedChannel> channels() const;
  /// The ids of the agent sessions that have a channel.
  std::vector<std::string> agent_channel_ids() const;

  struct Totals {
    int64_t uptime_ms;
    uint64_t connections;
    int64_t ring_bytes;
    uint64_t ring_budget;
    uint64_t dropped_events;
    uint64_t gaps;
  };
  Totals totals() const;

 private:
  using Channels = std::map<std::string, SharedChannel>;
  struct Connection {
    StreamClient client;
    std::shared_ptr<Outbox> outbox;
    int64_t opened_at;
  };
  struct Connections {
    std::map<uint64_t, Connection> all;
    uint64_t next = 1;
    bool closed = false;
  };

  /// A channel that lost its last client, who may return.
  struct Abandoned {
    SharedChannel channel;
    uint64_t subscriptions;  // that it had until then
    std::chrono::steady_clock::time_point until;
  };

  using Abandonments = std::map<std::chrono::seconds, std::deque<Abandoned>>;

  std::shared_ptr<std::mutex> lock_of(const std::string& name);
  Result<SharedChannel, SubscribeError> open(AppState& state, const std::string& name, bool returns);
  Result<SharedChannel, SubscribeError> add(const std::string& name, const ChannelKind& kind,
                                            std::unique_ptr<EventSource> source);
  void remove_unused(const SharedChannel& channel);
  void forget(const SharedChannel& channel);
  void remove_abandoned(std::chrono::seconds return_time);
  void account(int64_t growth);
  void trim_rings();
  void shrink_quiet_rings();

  const RingBudgets budgets_;
  const std::span<const ChannelKind> kinds_;
  const std::chrono::steady_clock::time_point started_ = std::chrono::steady_clock::now();
  std::atomic<int64_t> ring_bytes_ = 0;
  StreamLosses losses_;
  Guarded<Connections> connections_;
  Guarded<std::map<std::string, std::weak_ptr<std::mutex>>> openings_;
  Guarded<Channels> channels_;
  Guarded<Abandonments> abandoned_;  // by how long they wait; the first of each has the least time left
  TaskGroup tasks_;
};

}  // namespace corvid::server
