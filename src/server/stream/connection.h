// One client of the stream socket: what it asks for, channel by channel, and what it gets.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <string>

#include "base/guarded.h"
#include "http/websocket.h"
#include "server/state.h"
#include "server/stream/hub.h"

namespace corvid::server {

/// What a client asks of one channel is done in its order, and holds up no other channel. While nothing is
/// asked, a connection has no thread.
class StreamConnection final : public http::WebSocketHandler,
                               public std::enable_shared_from_this<StreamConnection> {
 public:
  /// `connection` is its number in the hub, which this gives back.
  /// `over` fires when the client has to go.
  StreamConnection(AppState& state, uint64_t connection, std::shared_ptr<Outbox> outbox,
                   const CancelToken& over)
      : state_(state),
        connection_(connection),
        outbox_(std::move(outbox)),
        at_end_(over, [this] { outbox_->cut_off(0, ""); }) {}
  ~StreamConnection() override { state_.streams->disconnect(connection_); }

  void opened(Socket& socket) override;
  /// Passes over what can't be read.
  void receive(http::WebSocketMessage::Kind kind, std::string data) override;
  bool full() const override;
  std::optional<http::WebSocketMessage> next() override { return outbox_->take(); }
  bool ending() const override { return outbox_->ending(); }
  void closed() override;

  // What a client may ask for.

  void answer_ping(Json frame, size_t size);
  void take_subscription(Json frame, size_t size);
  void take_unsubscription(Json frame, size_t size);
  void take_command(Json frame, size_t size);

 private:
  struct Job {
    void (StreamConnection::*run)(const std::string& channel, const Json& frame);
    Json frame;
    size_t size;
  };
  struct Lane {
    std::deque<Job> jobs;
    bool busy = false;
    StreamHub::SharedChannel channel;  // null unless the client follows it
    uint64_t id = 0;                   // the client's own number for it
  };
  struct Lanes {
    std::map<std::string, Lane> by_channel;
    std::map<uint64_t, std::string> asked;  // channels by the client's numbers, also of those being opened
    size_t waiting_bytes = 0;
    bool closed = false;
  };

  bool busy(const std::string& channel) const;
  void add_job(const std::string& channel, Job job);
  void work(const std::string& channel);
  void leave_all();
  void answer(std::string frame);
  void refuse(const std::string& channel, uint64_t id, std::string_view code, std::string_view message);

  void subscribe(const std::string& channel, const Json& frame);
  void refuse_subscription(const std::string& channel, const Json& frame);
  void unsubscribe(const std::string& channel, const Json& frame);
  void run_command(const std::string& channel, const Json& frame);

  AppState& state_;
  const uint64_t connection_;
  const std::shared_ptr<Outbox> outbox_;
  Socket* socket_ = nullptr;
  Guarded<Lanes> lanes_;
  const OnCancel at_end_;
};

}  // namespace corvid::server
