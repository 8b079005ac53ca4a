// All channels and all clients of the stream socket.
#pragma once

#include <atomic>
#include <deque>
#include <functional>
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

/// How many bytes of events are kept, in all and for a channel of each kind.
struct RingBudgets {
  uint64_t total = 268'435'456;
  uint64_t terminal = 20'971'520;
  uint64_t agent = 8'388'608;
  uint64_t file = 1'048'576;
  uint64_t auth = 262'144;
};
/// From CORVID_STREAM_RING_BUDGET_BYTES and its like.
RingBudgets read_ring_budgets();

inline constexpr size_t max_connections_of_page = 8;

/// Why a client can't have a channel.
struct SubscribeError {
  std::string_view code;
  std::string message;

  static SubscribeError unknown_channel() { return {"unknown_channel", "No such channel"}; }
  static SubscribeError unavailable(std::string message) { return {"unavailable", std::move(message)}; }
};
using OpenedSource = Result<std::unique_ptr<ChannelSource>, SubscribeError>;

class StreamHub {
 public:
  using SharedChannel = std::shared_ptr<StreamChannel>;

  explicit StreamHub(const RingBudgets& budgets);
  ~StreamHub() { shut_down(); }

  /// Gives the connection its number; nothing when its page has 8 already.
  std::optional<uint64_t> connect(StreamClient client, const std::shared_ptr<Outbox>& outbox);
  void disconnect(uint64_t connection);

  SharedChannel find(const std::string& name) const;
  /// Makes a channel, unless another client has just done so. One name is opened once at a time.
  Result<SharedChannel, SubscribeError> open(const std::string& name, const ChannelKind& kind,
                                             const std::function<OpenedSource()>& open_source);

  enum class Farewell : uint8_t { final, may_return };
  /// The client listens no more. A channel without listeners goes, at once or when its kind's return time is
  /// over.
  void leave(const SharedChannel& channel, uint64_t connection, Farewell farewell);
  /// Ends a channel unless somebody listens.
  void remove_unused(const SharedChannel& channel);
  /// Forgets a channel that was found removed.
  void forget(const SharedChannel& channel);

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

  std::shared_ptr<std::mutex> lock_of(const std::string& name);
  SharedChannel add(const std::string& name, const ChannelKind& kind, std::unique_ptr<ChannelSource> source);
  void remove_abandoned(std::chrono::seconds return_time);
  void account(int64_t growth);
  void trim_rings();
  void shrink_quiet_rings();

  const RingBudgets budgets_;
  const std::chrono::steady_clock::time_point started_ = std::chrono::steady_clock::now();
  std::atomic<int64_t> ring_bytes_ = 0;
  StreamLosses losses_;
  Guarded<Connections> connections_;
  Guarded<std::map<std::string, std::weak_ptr<std::mutex>>> openings_;
  Guarded<Channels> channels_;
  // By return time; the first has the least time left.
  Guarded<std::map<std::chrono::seconds, std::deque<Abandoned>>> abandoned_;
  TaskGroup tasks_;
};

}  // namespace corvid::server
