/*
 * Speaks the client's side of a WebSocket over a raw socket. The constructor makes the handshake;
 * after that send() writes JSON text frames and next() reads them. The waiting methods all read
 * through next(), which also answers pings and records events, so an event that they pass over is
 * still in events_.
 */
#include "support/stream_client.h"

#include <stdexcept>

#include "http/raw_client.h"

namespace corvid::test {
namespace {

uint16_t port_of(const std::string& url) {
  return static_cast<uint16_t>(std::stoi(url.substr(url.rfind(':') + 1)));
}

// The highest byte comes first: 0x01 0x2C gives 1 * 256 + 44 = 300. Without the cast, bytes from
// 0x80 up could turn negative and spoil the higher bits.
uint64_t read_number(http::RawClient& socket, size_t size) {
  uint64_t number = 0;
  for (const char byte : socket.read(size)) number = number << 8 | static_cast<uint8_t>(byte);
  return number;
}

// Up to 65,535 bytes, under a mask of zeros.
std::string client_frame(char first, std::string_view data) {
  std::string frame(1, first);
  // The bit 0x80 says that a mask follows, which clients must send. 5 bytes give 0x85; 300 bytes
  // give 0xFE, 0x01, 0x2C.
  if (data.size() < 126) {
    frame += static_cast<char>(0x80 | data.size());
  } else {
    frame += static_cast<char>(0x80 | 126);
    frame += static_cast<char>(data.size() >> 8);
    frame += static_cast<char>(data.size());
  }
  // The mask is XORed with the data, so zeros leave it as it is.
  frame.append(4, '\0');
  return frame.append(data);
}

}  // namespace

StreamClient::StreamClient(const Program& program, const std::string& query, const std::string& cookie)
    : socket_(std::make_unique<http::RawClient>(port_of(program.url()))) {
  socket_->send("GET /api/stream" + query +
                " HTTP/1.1\r\nHost: 127.0.0.1\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n"
                "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\nCookie: " +
                cookie + "\r\n\r\n");
  const std::string head = socket_->read_until("\r\n\r\n");
  if (!head.starts_with("HTTP/1.1 101")) throw std::runtime_error("no stream: " + head);
}

// Defined here because the header only declares RawClient, which the pointer needs complete to
// delete it.
StreamClient::~StreamClient() = default;

void StreamClient::send(const Json& frame) {
  socket_->send(client_frame('\x81', write_json(frame)));
}

void StreamClient::subscribe(const std::string& channel, const Json& cursor) {
  send({{"op", "sub"}, {"id", 1}, {"channel", channel}, {"cursor", cursor}});
  next("sub_ok");
}

Json StreamClient::next() {
  while (true) {
    const std::string head = socket_->read(2);
    if (head.size() < 2) return nullptr;
    const auto short_size = static_cast<uint8_t>(head[1]);
    const uint64_t size = short_size == 127   ? read_number(*socket_, 8)
                          : short_size == 126 ? read_number(*socket_, 2)
                                              : short_size;
    // Read before the kind of frame is looked at, so that the next read starts at a frame even
    // when this one is skipped.
    const std::string data = socket_->read(size);
    if (head[0] == '\x89') socket_->send(client_frame('\x8A', data));
    if (head[0] == '\x88') return nullptr;
    if (head[0] != '\x81') continue;
    Json frame = parse_json(data).value();
    if (frame.at("op") == "ev") events_.push_back(frame);
    return frame;
  }
}

Json StreamClient::next(std::string_view op) {
  for (Json frame = next(); !frame.is_null(); frame = next()) {
    // Compared before the check for sub_err, so a test can also wait for sub_err itself.
    if (string_member(frame, "op") == op) return frame;
    if (frame.at("op") == "sub_err") throw std::runtime_error(write_json(frame));
  }
  throw std::runtime_error("the stream ended before " + std::string(op));
}

// Looks only at what is read from now on: an event already in events_ isn't found again.
Json StreamClient::event(std::string_view type) {
  while (true) {
    const Json frame = next("ev");
    if (string_member(frame.at("data"), "type") == type) return frame.at("data");
  }
}

uint64_t StreamClient::last_seq() const {
  return events_.empty() ? 0 : events_.back().at("seq").to_number<uint64_t>();
}

}  // namespace corvid::test
