#include "server/stream/event_stream.h"

#include <gmock/gmock.h>

#include "base/queue.h"
#include "http/raw_client.h"
#include "http/server.h"
#include "server/agent_commands.h"
#include "server/stream/connection.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;

// What the test tells the channel with the same id.
Guarded<std::map<std::string, std::shared_ptr<Queue<std::string>>>> told;
CancelToken slow_start;

std::shared_ptr<Queue<std::string>> events_of(const std::string& id) {
  return told.with([&](auto& queues) {
    auto& queue = queues[id];
    if (!queue) queue = std::make_shared<Queue<std::string>>();
    return queue;
  });
}

class ToldSource final : public EventSource {
 public:
  explicit ToldSource(const std::string& id) : events_(events_of(id)) {}
  std::vector<Item> snapshot() override {
    std::vector<Item> items;
    items.push_back({.payload = R"("begin")"});
    return items;
  }
  void run(EventSink& sink, const CancelToken& cancel) override {
    while (auto event = events_->pop(cancel)) sink.publish(*std::move(event));
  }

 private:
  const std::shared_ptr<Queue<std::string>> events_;
};

OpenedSource open_told(AppState&, const std::string& id) {
  if (id == "slow") (void)slow_start.sleep_for(1min);
  return std::make_unique<ToldSource>(id);
}
std::optional<AgentAnswer> tell(AppState&, const std::string& id, const Json& payload) {
  events_of(id)->push(write_json(payload));
  return AgentAnswer{200, payload};
}

constexpr ChannelKind kinds[] = {{.name = "test",
                                  .resume = ResumeMode::seq,
                                  .first_ring = 65'536,
                                  .largest_ring = &RingBudgets::file,
                                  .return_time = 60s,
                                  .open = open_told,
                                  .command = tell}};

struct Carriers : testing::Test {
  Carriers() {
    slow_start = CancelToken();
    state.streams = std::make_unique<StreamHub>(RingBudgets(), kinds);
    server =
        http::Server::start({.handle = [this](http::Request& request) { return answer(request); }}).value();
  }
  ~Carriers() override { slow_start.cancel(); }

  http::Response answer(http::Request& request) {
    if (request.path == "/events")
      return stream_channel(state, request, "test:x", {.kind = EventStreamKind::agent, .target = "x"})
          .value();
    const auto outbox = std::make_shared<Outbox>();
    const auto connection = state.streams->connect({}, outbox);
    return {.body = http::WebSocketBody{
                std::make_shared<StreamConnection>(state, *connection, outbox, CancelToken::none())}};
  }

  AppState state;
  std::unique_ptr<http::Server> server;
};

class Socket {
 public:
  explicit Socket(const http::Server& server) : client_(server.port()) {
    client_.send(
        "GET / HTTP/1.1\r\nConnection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\n"
        "Sec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n");
    client_.read_until("\r\n\r\n");
    next();
  }
  void send(const Json& json) {
    const std::string text = write_json(json);
    client_.send("\x81" + std::string(1, static_cast<char>(0x80 | text.size())) + std::string(4, '\0') +
                 text);
  }
  // Frames of the server are short here.
  std::string next() { return client_.read(static_cast<uint8_t>(client_.read(2).at(1))); }

 private:
  http::RawClient client_;
};

// One event of an event stream: its id and its data.
std::pair<std::string, std::string> next_event(http::RawClient& client) {
  client.read_until("id: ");
  const std::string id = client.read_until("\n");
  client.read_until("data: ");
  const std::string data = client.read_until("\n");
  return {id.substr(0, id.size() - 1), data.substr(0, data.size() - 1)};
}

TEST_F(Carriers, ResumeWithoutGapOrDouble) {
  std::string by_socket, by_stream, last_id;
  Json cursor;
  int told_so_far = 0;
  const auto tell_next = [&] { events_of("x")->push(std::to_string(++told_so_far)); };
  for (int round = 0; round < 3; ++round) {
    if (round) tell_next();  // while both are away
    Socket socket(*server);
    socket.send({{"op", "sub"}, {"id", 1}, {"channel", "test:x"}, {"cursor", cursor}});
    http::RawClient stream(server->port());
    stream.send("GET /events HTTP/1.1\r\nLast-Event-ID: " + last_id + "\r\n\r\n");
    const auto read_to = [&](const std::string& newest) {
      while (!by_socket.ends_with(newest)) {
        const Json frame = parse_json(socket.next()).value();
        if (frame.at("op") != "ev") continue;
        cursor = frame.at("seq");
        by_socket += write_json(frame.at("data"));
      }
      while (!by_stream.ends_with(newest)) {
        const auto [id, data] = next_event(stream);
        last_id = id;
        by_stream += data;
      }
    };
    if (!round) read_to(R"("begin")");
    tell_next();
    read_to(std::to_string(told_so_far));
  }
  EXPECT_EQ(by_socket, R"("begin"12345)");
  EXPECT_EQ(by_stream, by_socket);
}

TEST_F(Carriers, WaitOnlyForTheirOwnChannel) {
  Socket socket(*server);
  socket.send({{"op", "sub"}, {"id", 1}, {"channel", "test:slow"}});
  socket.send({{"op", "cmd"}, {"channel", "test:slow"}, {"requestId", 1}, {"payload", 1}});
  socket.send({{"op", "cmd"}, {"channel", "test:y"}, {"requestId", 2}, {"payload", 2}});
  EXPECT_EQ(socket.next(), R"({"op":"cmd_result","channel":"test:y","id":2,"status":200,"body":2})");
  socket.send({{"op", "ping"}});
  EXPECT_EQ(socket.next(), R"({"op":"pong"})");
  slow_start.cancel();
  EXPECT_EQ(socket.next(), R"({"op":"ev","channel":"test:slow","seq":1,"data":"begin"})");
  EXPECT_EQ(socket.next(), R"({"op":"sub_ok","id":1,"channel":"test:slow"})");
}

}  // namespace
}  // namespace corvid::server
