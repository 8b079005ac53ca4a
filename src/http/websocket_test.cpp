#include "http/websocket.h"

#include <gmock/gmock.h>

#include "base/task.h"
#include "http/raw_client.h"
#include "http/server.h"

namespace corvid::http {
namespace {

constexpr std::string_view upgrade =
    "GET / HTTP/1.1\r\nConnection: keep-alive, Upgrade\r\nUpgrade: websocket\r\n"
    "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n";

std::unique_ptr<Server> serve(std::function<void(WebSocket&, const CancelToken&)> work) {
  auto server = Server::start({.handle = [work](Request& request) -> Response {
    return {.body =
                WebSocketBody{[work, gone = request.gone](WebSocket& socket) { work(socket, gone); }, 1000}};
  }});
  if (!server) throw std::runtime_error(server.error().message);
  return *std::move(server);
}

// A client's frame, up to 65,535 bytes long.
std::string frame(uint8_t first, std::string data, uint8_t masked = 0x80) {
  std::string text(1, static_cast<char>(first));
  if (data.size() < 126)
    text += static_cast<char>(masked | data.size());
  else
    (((text += static_cast<char>(masked | 126)) += static_cast<char>(data.size() >> 8))) +=
        static_cast<char>(data.size());
  constexpr std::string_view mask = "\x12\x34\x56\x78";
  for (size_t i = 0; i < data.size(); ++i) data[i] ^= mask[i % 4];
  return (text += mask) += data;
}

std::string describe(const std::optional<WebSocket::Message>& message) {
  if (!message) return "over";
  return fmt::format("{} {} {}", static_cast<int>(message->kind), message->data, message->close_code);
}

TEST(WebSocket, JudgesEachFrame) {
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
       {"2 ? 0",
        "0 Gr\xC3\xBC\xC3\x9F"
        "e 0",
        "4 bye 1000", "over"},
       ""},
      {"fragments over the limit", frame(0x02, half) + frame(0x80, half), {"over"}, "\x88\x02\x03\xF1"},
      {"a frame that claims to be endless",
       "\x82\xFF\x7F\xFF\xFF\xFF\xFF\xFF\xFF\xFF"
       "mask",
       {"over"},
       "\x88\x02\x03\xF1"},
      {"text that isn't UTF-8", frame(0x81, "\xC3"), {"over"}, "\x88\x02\x03\xEF"},
      {"no mask", frame(0x81, "x", 0), {"over"}, "\x88\x02\x03\xEA"},
      {"a fragment of nothing", frame(0x80, "x"), {"over"}, "\x88\x02\x03\xEA"},
      {"a long ping", frame(0x89, std::string(126, 'x')), {"over"}, "\x88\x02\x03\xEA"},
  };
  for (const auto& [name, sent, expected, answer] : cases) {
    std::vector<std::string> read;
    auto server = serve([&](WebSocket& socket, const CancelToken& gone) {
      while (read.size() < expected.size()) read.push_back(describe(socket.read(gone)));
    });
    RawClient client(server->port());
    client.send(std::string(upgrade) + sent);
    EXPECT_THAT(client.read_until("\r\n\r\n"),
                testing::HasSubstr("Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n"));
    EXPECT_EQ(client.read_to_end(), answer) << name;
    server = nullptr;
    EXPECT_EQ(read, expected) << name;
  }
}

TEST(WebSocket, ReadsAndWritesAtTheSameTime) {
  constexpr int count = 20'000;
  const std::string data(100, 'x');
  std::atomic<int> read = 0;
  const auto server = serve([&](WebSocket& socket, const CancelToken& gone) {
    TaskGroup writer;
    writer.start("write", [&] {
      for (int i = 0; i < count && socket.write(WebSocket::Kind::binary, data, gone); ++i) {
      }
    });
    while (read < count && socket.read(gone)) ++read;
    writer.wait();
    socket.close(4000, "enough");
    EXPECT_FALSE(socket.write(WebSocket::Kind::text, "more", gone));
  });
  RawClient client(server->port());
  client.send(upgrade);
  client.read_until("\r\n\r\n");
  TaskGroup sender;
  sender.start("send", [&] {
    for (int i = 0; i < count; i += 100) {
      std::string frames;
      for (int j = 0; j < 100; ++j) frames += frame(0x82, data);
      client.send(frames);
    }
  });
  EXPECT_EQ(client.read(count * 102).size(), count * 102);
  EXPECT_EQ(client.read_to_end(),
            "\x88\x08\x0F\xA0"
            "enough");
  EXPECT_EQ(read, count);
}

TEST(WebSocket, RefusesOtherRequests) {
  const auto server = serve([](WebSocket&, const CancelToken&) { FAIL(); });
  RawClient client(server->port());
  client.send("GET / HTTP/1.1\r\n\r\n");
  EXPECT_THAT(client.read_answer(), testing::StartsWith("HTTP/1.1 400 "));
}

}  // namespace
}  // namespace corvid::http
