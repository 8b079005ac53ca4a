/*
 * Speaks the server's side of the WebSocket protocol without touching the network: received bytes
 * go in through put, and take hands out what is to be sent. read_on cuts the buffered input into
 * frames, joins fragments and gives whole messages to the handler, pausing while that is full.
 * Pongs, pings and closes caused by the client gather in control_, which take empties before it
 * asks the handler for more. Once over_ is set, nothing more is read or asked for. The class has
 * no lock, so its calls must not overlap.
 */
#include "http/websocket.h"

#include "base/text.h"

namespace corvid::http {
namespace {

using Kind = WebSocketMessage::Kind;

// The order matters: comparisons treat everything up to binary as data frames and everything from
// close on as control frames.
enum Opcode : uint8_t { continuation = 0, text = 1, binary = 2, close = 8, ping_frame = 9, pong = 10 };
enum CloseCode : uint16_t { normal = 1000, protocol_error = 1002, bad_text = 1007, too_big = 1009 };
constexpr size_t control_limit = 125;
constexpr size_t waiting_control_limit = 64 << 10;
constexpr size_t output_size = 64 << 10;  // taken at a stretch; larger texts are sent where they lie
constexpr int most_unanswered_pings = 2;

std::string big_endian(uint64_t value, size_t size) {
  std::string bytes(size, '\0');
  // Fills from the back: 1000 in two bytes puts 0xE8 last, then 0x03 before it.
  for (size_t i = size; i-- > 0; value >>= 8) bytes[i] = static_cast<char>(value);
  return bytes;
}

uint64_t read_big_endian(std::string_view bytes) {
  uint64_t value = 0;
  for (const unsigned char byte : bytes) value = value << 8 | byte;
  return value;
}

void append_head(std::string& bytes, Opcode opcode, size_t size) {
  // The top bit marks a final frame, so each message goes out unfragmented. The size byte that
  // follows has no mask bit, as a server's frames are unmasked.
  bytes += static_cast<char>(0x80 | opcode);
  if (size < 126)
    bytes += static_cast<char>(size);
  else if (size <= 0xFFFF)
    (bytes += 126) += big_endian(size, 2);
  else
    (bytes += 127) += big_endian(size, 8);
}

void append_frame(std::string& bytes, Opcode opcode, std::string_view data) {
  append_head(bytes, opcode, data.size());
  bytes += data;
}

void append_close(std::string& bytes, uint16_t code, std::string_view reason) {
  // The code takes two of the 125 bytes a control frame may carry, so the reason is limited to
  // 123.
  append_frame(bytes, Opcode::close, big_endian(code, 2).append(first_bytes(reason, control_limit - 2)));
}

// Finds "upgrade" in "keep-alive, Upgrade": the items are trimmed and compared without regard to
// case.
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
  // The key goes in as the client wrote it, not decoded. The text appended is fixed by the
  // protocol; with another one clients would reject the handshake.
  return base64_encode(sha1(std::string(key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11"));
}

void WebSocket::put(std::string_view bytes) {
  if (over_) return;
  buffer_ += bytes;
  read_on();
}

void WebSocket::read_on() {
  // Fullness is checked before each frame, since the message just delivered may have filled the
  // handler. The rest stays in the buffer until read_on is called again.
  while (!over_ && !handler_->full()) {
    auto frame = read_frame();
    if (!frame) break;
    take_frame(*std::move(frame));
  }
  // Frames only advance used_; the buffer is cut once at the end, so that many small frames don't
  // each move the rest of it.
  buffer_.erase(0, std::exchange(used_, 0));
}

// Nothing while it isn't there as a whole.
std::optional<WebSocket::Frame> WebSocket::read_frame() {
  if (input().size() < 2) return std::nullopt;
  const auto first = static_cast<uint8_t>(input()[0]), second = static_cast<uint8_t>(input()[1]);
  const size_t short_size = second & 0x7F;
  const size_t size_bytes = short_size == 127 ? 8 : short_size == 126 ? 2 : 0;
  const size_t head_size = 2 + size_bytes + 4;
  if (input().size() < head_size) return std::nullopt;
  const uint64_t size = size_bytes ? read_big_endian(input().substr(2, size_bytes)) : short_size;
  // Judged from the head alone, before the data is waited for: a frame that claims too much ends
  // the connection without being buffered. It also bounds the size before it is added to head_size
  // below.
  if (const uint16_t fault = find_fault(first, second, size)) {
    end(fault);
    return std::nullopt;
  }
  if (input().size() < head_size + size) return std::nullopt;

  Frame frame{(first & 0x80) != 0, static_cast<uint8_t>(first & 0x0F),
              std::string(input().substr(head_size, size))};
  const std::string_view mask = input().substr(head_size - 4, 4);
  // The four mask bytes repeat over the data: byte 5 is undone with mask[1].
  for (size_t i = 0; i < size; ++i) frame.data[i] ^= mask[i % 4];
  used_ += head_size + size;
  return frame;
}

// The code to close with when a frame's head breaks a rule, or 0.
uint16_t WebSocket::find_fault(uint8_t first, uint8_t second, uint64_t size) const {
  const uint8_t opcode = first & 0x0F;
  const bool last = first & 0x80, reserved_bits = first & 0x70, masked = second & 0x80;
  if (reserved_bits || !masked || opcode > pong || (opcode > binary && opcode < Opcode::close))
    return protocol_error;
  if (opcode >= Opcode::close) return last && size <= control_limit ? 0 : protocol_error;
  // A continuation needs an open message, and a new text or binary frame must not come while one
  // is open.
  if ((opcode == continuation) != fragmented_.has_value()) return protocol_error;
  // Subtracting can't wrap, because this check has kept fragments_ within the limit. With a limit
  // of 1000 and 600 bytes held, another 600 exceed the 400 left.
  return size > limit_ - fragments_.size() ? too_big : 0;
}

void WebSocket::take_frame(Frame frame) {
  if (frame.opcode >= Opcode::close) return take_control(frame);
  if (frame.opcode != continuation) fragmented_ = frame.opcode == text ? Kind::text : Kind::binary;
  if (fragments_.empty())
    fragments_ = std::move(frame.data);
  else
    fragments_ += frame.data;
  if (!frame.last) return;
  // Always set here: a first frame sets it above, and find_fault lets a continuation through only
  // while it is set.
  const Kind kind = *std::exchange(fragmented_, std::nullopt);
  std::string data = std::exchange(fragments_, {});
  // Checked on the whole message, as a character may be split between two fragments.
  if (kind == Kind::text && !is_utf8(data)) return end(bad_text);
  handler_->receive(kind, std::move(data));
}

void WebSocket::take_control(const Frame& frame) {
  if (frame.opcode == pong) {
    unanswered_pings_ = 0;
  } else if (frame.opcode == Opcode::close) {
    if (frame.data.size() == 1) return end(protocol_error);
    // Answers with the client's own code, or 1000 when it gave none. A single byte was refused
    // above because a code takes two.
    end(frame.data.empty()
            ? static_cast<uint16_t>(normal)
            : static_cast<uint16_t>(read_big_endian(std::string_view(frame.data).substr(0, 2))));
  } else if (control_.size() < waiting_control_limit) {  // else it asks and never reads the answers
    append_frame(control_, pong, frame.data);
  }
}

void WebSocket::end(uint16_t code) {
  // Goes behind the pongs already waiting; take still hands these out after over_ is set.
  append_close(control_, code, "");
  over_ = true;
}

WebSocket::Output WebSocket::take() {
  Output output{.bytes = std::exchange(control_, {})};
  // Gathers small messages into one output until it reaches 64 KiB.
  while (!over_ && output.bytes.size() < output_size) {
    const auto message = handler_->next();
    if (!message) break;
    const std::string_view data = message->data ? std::string_view(*message->data) : "";
    if (message->kind == Kind::close) {
      if (message->close_code) append_close(output.bytes, message->close_code, data);
      over_ = true;
      break;
    }
    append_head(output.bytes, message->kind == Kind::text ? Opcode::text : Opcode::binary, data.size());
    // Only the head was added to the bytes; the text itself is shared, not copied. The loop must
    // stop here, since data is sent after bytes and a further head would land before it.
    if (data.size() >= output_size) {
      output.data = message->data;
      break;
    }
    output.bytes += data;
  }
  return output;
}

bool WebSocket::ping() {
  // Pongs may stand behind what the handler has no room for.
  if (full()) unanswered_pings_ = 0;
  // Compares before counting: with no pong between, the first two calls see 0 and 1 and succeed,
  // the third sees 2 and fails.
  if (unanswered_pings_++ >= most_unanswered_pings) return false;
  if (control_.size() < waiting_control_limit) append_frame(control_, ping_frame, "");
  return true;
}

}  // namespace corvid::http
