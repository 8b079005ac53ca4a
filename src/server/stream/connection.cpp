#include "server/stream/connection.h"

#include <atomic>

#include "base/queue.h"
#include "base/task.h"
#include "server/stream/client_frames.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;
using Kind = http::WebSocket::Kind;

constexpr auto ping_interval = 25s;
constexpr int max_unanswered_pings = 2;

class StreamConnection {
 public:
  StreamConnection(AppState& state, http::WebSocket& socket, uint64_t connection,
                   std::shared_ptr<Outbox> outbox, const CancelToken& gone)
      : socket_(socket), outbox_(std::move(outbox)), frames_(state, connection, outbox_), tasks_(gone) {}

  void serve() {
    outbox_->send(ready_frame());
    tasks_.start("stream writer", [this] { write_all(); });
    tasks_.start("stream commands", [this] { handle_all(); });
    tasks_.start("stream pings", [this] { ping(); });
    read_all();
    received_.close();
    outbox_->finish();
    tasks_.cancel();
    tasks_.wait();
  }

 private:
  void read_all() {
    while (auto message = socket_.read(tasks_.token())) {
      if (message->kind == Kind::close) return;
      if (message->kind == Kind::ping) outbox_->send_control(Kind::pong, std::move(message->data));
      if (message->kind == Kind::pong) unanswered_pings_ = 0;
      if (message->kind != Kind::text) continue;
      // A client that sends faster than we work is held up, not cut off for the pongs behind.
      if (received_.try_push(message->data)) continue;
      reads_ = false;
      received_.push(std::move(message->data), tasks_.token());
      unanswered_pings_ = 0;
      reads_ = true;
    }
  }

  void write_all() {
    while (true) {
      const Outbox::Item item = outbox_->next();
      if (item.kind == Kind::close) {
        if (item.close_code) socket_.close(item.close_code, *item.text);
        break;
      }
      const OnCancel stop(tasks_.token(), [this] { outbox_->cut().cancel(); });
      // Fails when the client is cut off: the next item says why.
      if (!socket_.write(item.kind, *item.text, outbox_->cut())) outbox_->finish();
    }
    tasks_.cancel();
  }

  void handle_all() {
    while (const auto frame = received_.pop(tasks_.token())) {
      outbox_->wait_for_room();
      frames_.handle(*frame);
    }
  }

  void ping() {
    while (tasks_.token().sleep_for(ping_interval)) {
      if (reads_ && unanswered_pings_ >= max_unanswered_pings) return tasks_.cancel();
      ++unanswered_pings_;
      outbox_->send_control(Kind::ping);
    }
  }

  http::WebSocket& socket_;
  const std::shared_ptr<Outbox> outbox_;
  ClientFrames frames_;
  Queue<std::string> received_{64};
  std::atomic<int> unanswered_pings_ = 0;
  std::atomic<bool> reads_ = true;
  TaskGroup tasks_;
};

}  // namespace

void serve_stream_client(AppState& state, http::WebSocket& socket, uint64_t connection,
                         const std::shared_ptr<Outbox>& outbox, const CancelToken& gone) {
  StreamConnection(state, socket, connection, outbox, gone).serve();
}

}  // namespace corvid::server
