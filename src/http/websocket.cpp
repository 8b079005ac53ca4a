#include "http/websocket.h"

#include <atomic>

#include "base/text.h"
#include "http/duplex.h"

namespace corvid::http {
namespace {

enum Opcode : uint8_t { continuation = 0, text = 1, binary = 2, close = 8, ping = 9, pong = 10 };
enum CloseCode : uint16_t { protocol_error = 1002, no_code = 1005, bad_text = 1007, too_big = 1009 };
constexpr size_t control_limit = 125;

Opcode opcode_of(WebSocket::Kind kind) {
  static constexpr std::array opcodes{text, binary, ping, pong, close};
  return opcodes[static_cast<size_t>(kind)];
}

std::string big_endian(uint64_t value, size_t size) {
  std::string bytes(size, '\0');
  for (size_t i = size; i-- > 0; value >>= 8) bytes[i] = static_cast<char>(value);
  return bytes;
}

uint64_t read_big_endian(std::string_view bytes) {
  uint64_t value = 0;
  for (const unsigned char byte : bytes) value = value << 8 | byte;
  return value;
}

std::string frame_head(Opcode opcode, size_t size) {
  std::string head(1, static_cast<char>(0x80 | opcode));
  if (size < 126) return head += static_cast<char>(size);
  if (size <= 0xFFFF) return (head += 126) += big_endian(size, 2);
  return (head += 127) += big_endian(size, 8);
}

class ServerWebSocket : public WebSocket {
 public:
  ServerWebSocket(Duplex& duplex, size_t limit) : duplex_(duplex), limit_(limit) {}

  std::optional<Message> read(const CancelToken& cancel) override;

  bool write(Kind kind, std::string_view data, const CancelToken& cancel) override {
    return !closing_ && duplex_.write({frame_head(opcode_of(kind), data.size()), data}, cancel);
  }

  void close(uint16_t code, std::string_view reason) override {
    if (closing_.exchange(true)) return;
    reason = first_bytes(reason, control_limit - 2);
    duplex_.push({frame_head(Opcode::close, reason.size() + 2), big_endian(code, 2), reason});
  }

 private:
  struct Frame {
    bool last;
    Opcode opcode;
    std::string data;
  };
  std::optional<Frame> read_frame(const CancelToken& cancel);
  bool fill(size_t size, const CancelToken& cancel);
  uint16_t find_fault(uint8_t first, uint8_t second, uint64_t size) const;
  std::optional<Message> finish_message(const Frame& frame);
  std::optional<Message> take_control(Frame frame);
  std::nullopt_t give_up(uint16_t code) {
    close(code, "");
    over_ = true;
    return std::nullopt;
  }

  Duplex& duplex_;
  const size_t limit_;
  std::atomic<bool> closing_ = false;

  // Of the reading thread. A read that is cancelled in the middle of a frame loses nothing.
  std::string_view input() const { return std::string_view(buffer_).substr(used_); }
  std::string buffer_;
  size_t used_ = 0;  // of the buffer
  std::string fragments_;
  std::optional<Kind> fragmented_;  // the kind of the message whose fragments are being read
  bool over_ = false;
};

std::optional<WebSocket::Message> ServerWebSocket::read(const CancelToken& cancel) {
  while (!over_) {
    std::optional<Frame> frame = read_frame(cancel);
    if (!frame) return std::nullopt;
    if (frame->opcode >= Opcode::close) return take_control(std::move(*frame));
    if (frame->opcode != continuation) fragmented_ = frame->opcode == text ? Kind::text : Kind::binary;
    if (fragments_.empty())
      fragments_ = std::move(frame->data);
    else
      fragments_ += frame->data;
    if (!frame->last) continue;
    Message message{*std::exchange(fragmented_, std::nullopt), std::exchange(fragments_, {})};
    if (message.kind == Kind::text && !is_utf8(message.data)) return give_up(bad_text);
    return message;
  }
  return std::nullopt;
}

std::optional<WebSocket::Message> ServerWebSocket::take_control(Frame frame) {
  if (frame.opcode == ping) return Message{Kind::ping, std::move(frame.data)};
  if (frame.opcode == pong) return Message{Kind::pong, std::move(frame.data)};
  over_ = true;
  if (frame.data.empty()) return Message{Kind::close, "", no_code};
  if (frame.data.size() == 1) return give_up(protocol_error);
  const auto code = static_cast<uint16_t>(read_big_endian(std::string_view(frame.data).substr(0, 2)));
  return Message{Kind::close, to_utf8(std::string_view(frame.data).substr(2)), code};
}

std::optional<ServerWebSocket::Frame> ServerWebSocket::read_frame(const CancelToken& cancel) {
  if (!fill(2, cancel)) return std::nullopt;
  const auto first = static_cast<uint8_t>(input()[0]), second = static_cast<uint8_t>(input()[1]);
  const size_t short_size = second & 0x7F;
  const size_t size_bytes = short_size == 127 ? 8 : short_size == 126 ? 2 : 0;
  const size_t head_size = 2 + size_bytes + 4;
  if (!fill(head_size, cancel)) return std::nullopt;
  const uint64_t size = size_bytes ? read_big_endian(input().substr(2, size_bytes)) : short_size;
  if (const uint16_t fault = find_fault(first, second, size)) return give_up(fault);
  if (!fill(head_size + size, cancel)) return std::nullopt;

  Frame frame{(first & 0x80) != 0, static_cast<Opcode>(first & 0x0F),
              std::string(input().substr(head_size, size))};
  const std::string_view mask = input().substr(head_size - 4, 4);
  for (size_t i = 0; i < size; ++i) frame.data[i] ^= mask[i % 4];
  used_ += head_size + size;
  return frame;
}

// Waits until that much input is there.
bool ServerWebSocket::fill(size_t size, const CancelToken& cancel) {
  while (input().size() < size) {
    const std::string more = duplex_.read(cancel);
    if (more.empty()) return false;
    buffer_.erase(0, std::exchange(used_, 0));
    buffer_ += more;
  }
  return true;
}

// The code to close with when a frame's head breaks a rule, or 0.
uint16_t ServerWebSocket::find_fault(uint8_t first, uint8_t second, uint64_t size) const {
  const uint8_t opcode = first & 0x0F;
  const bool last = first & 0x80, reserved_bits = first & 0x70, masked = second & 0x80;
  if (reserved_bits || !masked || opcode > pong || (opcode > binary && opcode < Opcode::close))
    return protocol_error;
  if (opcode >= Opcode::close) return last && size <= control_limit ? 0 : protocol_error;
  if ((opcode == continuation) != fragmented_.has_value()) return protocol_error;
  return size > limit_ - fragments_.size() ? too_big : 0;
}

bool has_token(std::string_view list, std::string_view token) {
  return std::ranges::any_of(
      split(list, ','), [&](std::string_view item) { return equals_ignoring_ascii_case(trim(item), token); });
}

}  // namespace

std::optional<Response> refuse_upgrade(const Request& request) {
  const Headers& headers = request.headers;
  if (request.method != "GET" || !has_token(headers.get("Connection"), "upgrade") ||
      !has_token(headers.get("Upgrade"), "websocket"))
    return text_response(400, "This address takes WebSocket connections only");
  if (headers.get("Sec-WebSocket-Version") != "13") {
    Response response = text_response(426, "Only version 13 of the WebSocket protocol is spoken here");
    response.headers.add("Sec-WebSocket-Version", "13");
    return response;
  }
  const auto key = base64_decode(headers.get("Sec-WebSocket-Key"));
  if (!key || key->size() != 16)
    return text_response(400, "The header Sec-WebSocket-Key is missing or broken");
  return std::nullopt;
}

std::string accept_key(std::string_view key) {
  return base64_encode(sha1(std::string(key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11"));
}

std::unique_ptr<WebSocket> make_websocket(Duplex& duplex, size_t message_limit) {
  return std::make_unique<ServerWebSocket>(duplex, message_limit);
}

}  // namespace corvid::http
