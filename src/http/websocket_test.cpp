/*
 * Tests the WebSocket code mostly through a running server: a raw client sends the upgrade and
 * handmade frames, and the bytes that come back are compared exactly. One handler records what
 * arrives and sends a set number of messages; the other answers from pool threads and holds the
 * client up meanwhile. Client frames are built by frame(), while the server's are written out as
 * bytes, so that an error in the encoder can't hide in the expectation.
 */
#include "http/websocket.h"

#include <gmock/gmock.h>

#include <deque>

#include "base/guarded.h"
#include "base/task.h"
#include "http/raw_client.h"
#include "http/server.h"

namespace corvid::http {
namespace {

using Kind = WebSocketMessage::Kind;

// Connection names two tokens, so the search through the list is tested too. The key is fixed,
// which lets a test below spell out the answer to it.
constexpr std::string_view upgrade =
    "GET / HTTP/1.1\r\nConnection: keep-alive, Upgrade\r\nUpgrade: websocket\r\n"
    "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n";

// Remembers what it gets, and sends so many messages.
class Recorder : public WebSocketHandler {
 public:
  explicit Recorder(int sends = 0, std::string data = "") : left_(sends) {
    message_.data = std::make_shared<const std::string>(std::move(data));
  }

  void opened(Socket& socket) override { socket_ = &socket; }
  void receive(Kind kind, std::string data) override {
    // The kind is written as its number: "0 " begins a text, "1 " a binary message.
    received.push_back(fmt::format("{} {}", static_cast<int>(kind), data));
    // Wakes once, at the message that makes next() ready to give the close; without it the
    // connection might not ask again.
    if (received.size() == enough) socket_->wake();
  }
  std::optional<WebSocketMessage> next() override {
    // The messages to send come before the close, even when enough have been received already.
    if (left_ > 0) return --left_, message_;
    if (received.size() < enough) return std::nullopt;
    return WebSocketMessage{Kind::close, std::make_shared<const std::string>("enough"), 4000};
  }
  bool ending() const override { return received.size() >= enough; }
  void closed() override { over.cancel(); }

  // Safe to read when it is over.
  std::vector<std::string> received;
  const CancelToken over;
  // By default never reached, so the handler doesn't close of its own accord.
  size_t enough = SIZE_MAX;

 private:
  int left_;
  WebSocketMessage message_{.kind = Kind::binary};
  Socket* socket_ = nullptr;
};

// Answers on other threads, and takes a message once it has answered the one before.
class Answerer : public WebSocketHandler {
 public:
  void opened(Socket& socket) override { socket_ = &socket; }
  void receive(Kind /*kind*/, std::string data) override {
    // Set before the work starts, so that full() holds as soon as this returns and no second
    // message is taken. One job at a time also keeps the answers in order.
    busy_ = true;
    (void)socket_->start("answer", [this, data = std::move(data)] {
      answers_.with([&](auto& answers) { answers.push_back(std::make_shared<const std::string>(data)); });
      busy_ = false;
      // Must come last: the connection then finds both the answer and the room for another
      // message.
      socket_->wake();
    });
  }
  bool full() const override { return busy_; }
  std::optional<WebSocketMessage> next() override {
    return answers_.with([](auto& answers) -> std::optional<WebSocketMessage> {
      if (answers.empty()) return std::nullopt;
      WebSocketMessage message{.kind = Kind::binary, .data = std::move(answers.front())};
      answers.pop_front();
      return message;
    });
  }
  bool ending() const override { return false; }
  void closed() override {}

 private:
  Socket* socket_ = nullptr;
  // Cleared on a pool thread while the connection's thread reads it.
  std::atomic<bool> busy_ = false;
  Guarded<std::deque<std::shared_ptr<const std::string>>> answers_;
};

// Every request gets the same handler, which keeps the state of one connection, so each server
// here is meant for one client. The limit of 1000 bytes is what the cases for too large messages
// count on.
std::unique_ptr<Server> serve(const std::shared_ptr<WebSocketHandler>& handler, Patience patience = {}) {
  auto server = Server::start(
      {.handle = [handler](Request&) -> Response { return {.body = WebSocketBody{handler, 1000}}; },
       .patience = patience});
  if (!server) throw std::runtime_error(server.error().message);
  return *std::move(server);
}

// A client's frame, up to 65,535 bytes long.
std::string frame(uint8_t first, std::string data, uint8_t masked = 0x80) {
  std::string text(1, static_cast<char>(first));
  // 600 bytes take the longer form: 0xFE, then 0x02 0x58.
  if (data.size() < 126)
    text += static_cast<char>(masked | data.size());
  else
    (((text += static_cast<char>(masked | 126)) += static_cast<char>(data.size() >> 8))) +=
        static_cast<char>(data.size());
  constexpr std::string_view mask = "\x12\x34\x56\x78";
  // With `masked` 0 only the bit in the head is missing; the mask and the altered data are sent
  // all the same.
  for (size_t i = 0; i < data.size(); ++i) data[i] ^= mask[i % 4];
  return (text += mask) += data;
}

// Each answer ends in a close frame, 0x88 and size 2, with the code in two bytes: 0x03E8 is 1000,
// 0x03EA 1002, 0x03EF 1007 and 0x03F1 1009. In the first case the ping is answered while the
// message is still open, and a character is split between fragments, so UTF-8 must not be checked
// piece by piece. The endless frame sends no data after its head, which shows that the head alone
// is judged.
TEST(WebSocket, JudgesEachFrame) {
  // Each half fits the limit of 1000, but both together don't.
  const std::string half(600, 'x');
  struct {
    std::string_view name;
    std::string sent;
    std::vector<std::string> read;
    std::string answer;
  } const cases[] = {
      {"fragments around a ping",
       frame(0x01, "Gr") + frame(0x89, "?") + frame(0x00, "\xC3") +
           frame(0x80,
                 "\xBC\xC3\x9F"
                 "e") +
           frame(0x88,
                 "\x03\xE8"
                 "bye"),
       {"0 Gr\xC3\xBC\xC3\x9F"
        "e"},
       "\x8A\x01?\x88\x02\x03\xE8"},
      {"fragments over the limit", frame(0x02, half) + frame(0x80, half), {}, "\x88\x02\x03\xF1"},
      {"a frame that claims to be endless",
       "\x82\xFF\x7F\xFF\xFF\xFF\xFF\xFF\xFF\xFF"
       "mask",
       {},
       "\x88\x02\x03\xF1"},
      {"text that isn't UTF-8", frame(0x81, "\xC3"), {}, "\x88\x02\x03\xEF"},
      {"no mask", frame(0x81, "x", 0), {}, "\x88\x02\x03\xEA"},
      {"a fragment of nothing", frame(0x80, "x"), {}, "\x88\x02\x03\xEA"},
      {"a long ping", frame(0x89, std::string(126, 'x')), {}, "\x88\x02\x03\xEA"},
  };
  for (const auto& [name, sent, expected, answer] : cases) {
    const auto handler = std::make_shared<Recorder>();
    const auto server = serve(handler);
    RawClient client(server->port());
    // Sent in one go, so frames may reach the server along with the request's head and must not be
    // lost.
    client.send(std::string(upgrade) + sent);
    EXPECT_THAT(client.read_until("\r\n\r\n"),
                testing::HasSubstr("Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n"));
    // Reads up to the end of the connection, so this also checks that the server closes it.
    EXPECT_EQ(client.read_to_end(), answer) << name;
    // Waits for closed(), which cancels the token; only then may `received` be read.
    EXPECT_FALSE(handler->over.sleep_for(std::chrono::minutes(1)));
    EXPECT_EQ(handler->received, expected) << name;
  }
}

TEST(WebSocket, ReadsAndWritesAtTheSameTime) {
  constexpr int count = 20'000;
  const std::string data(100, 'x');
  const auto handler = std::make_shared<Recorder>(count, data);
  // Set before the server starts, as its threads read it without a lock.
  handler->enough = count;
  const auto server = serve(handler);
  RawClient client(server->port());
  client.send(upgrade);
  client.read_until("\r\n\r\n");
  // Sending has its own thread because about 2 MB go each way: if both sides only wrote, full
  // network buffers could block them for good.
  TaskGroup sender;
  (void)sender.start("send", [&] {
    for (int i = 0; i < count; i += 100) {
      std::string frames;
      for (int j = 0; j < 100; ++j) frames += frame(0x82, data);
      client.send(frames);
    }
  });
  // Each message is 100 bytes behind a head of two.
  EXPECT_EQ(client.read(count * 102).size(), count * 102);
  // The close carries 8 bytes: 0x0FA0, which is 4000, and the six letters of the reason.
  EXPECT_EQ(client.read_to_end(),
            "\x88\x08\x0F\xA0"
            "enough");
  EXPECT_FALSE(handler->over.sleep_for(std::chrono::minutes(1)));
  EXPECT_EQ(handler->received.size(), count);
}

TEST(WebSocket, SendsWhatOtherThreadsHaveAndReadsOn) {
  const auto server = serve(std::make_shared<Answerer>());
  RawClient client(server->port());
  client.send(upgrade);
  client.read_until("\r\n\r\n");
  std::string frames, answers;
  // Numbers from 100 to 999 all have three digits, so every answer has the same head. All 900
  // frames are sent at once while the handler takes one at a time, so the test stalls unless
  // reading goes on after each wake.
  for (int i = 100; i < 1000; ++i) {
    frames += frame(0x82, std::to_string(i));
    answers += "\x82\x03" + std::to_string(i);
  }
  client.send(frames);
  EXPECT_EQ(client.read(answers.size()), answers);
}

TEST(WebSocket, SendsLongMessagesWhole) {
  const std::string data(100'000, 'y');
  const auto server = serve(std::make_shared<Recorder>(2, data));
  RawClient client(server->port());
  client.send(upgrade);
  client.read_until("\r\n\r\n");
  // 100,000 is 0x0186A0 and needs the eight-byte size. The length 10 is given because the literal
  // contains NULs. At this size the text leaves through Output::data, and the second message
  // checks that its head doesn't overtake the first one's text.
  const std::string message = std::string("\x82\x7F\0\0\0\0\0\x01\x86\xA0", 10) + data;
  EXPECT_EQ(client.read(2 * message.size()), message + message);
}

TEST(WebSocket, EndsWhenPingsStayUnanswered) {
  WebSocket socket(std::make_shared<Recorder>(), 100);
  EXPECT_TRUE(socket.ping());
  // An empty pong sets the count back, so two more pings succeed before the third fails.
  socket.put(frame(0x8A, ""));
  EXPECT_TRUE(socket.ping());
  EXPECT_TRUE(socket.ping());
  EXPECT_FALSE(socket.ping());

  const auto server = serve(std::make_shared<Recorder>(), {.ping = std::chrono::milliseconds(20)});
  RawClient client(server->port());
  client.send(upgrade);
  client.read_until("\r\n\r\n");
  // Two empty pings, then the end of the connection without a close frame.
  EXPECT_EQ(client.read_to_end(), std::string("\x89\0\x89\0", 4));
}

TEST(WebSocket, RefusesOtherRequests) {
  const auto server = serve(std::make_shared<Recorder>());
  RawClient client(server->port());
  // Lacks the upgrade headers. The handle function in serve doesn't check for them, so the refusal
  // comes from the server itself.
  client.send("GET / HTTP/1.1\r\n\r\n");
  EXPECT_THAT(client.read_answer(), testing::StartsWith("HTTP/1.1 400 "));
}

}  // namespace
}  // namespace corvid::http
