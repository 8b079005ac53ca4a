// WebSocket connections of the server. One that only listens costs no thread.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "http/message.h"

namespace corvid::http {

/// What goes to a client; many may share the text.
struct WebSocketMessage {
  enum class Kind : uint8_t { text, binary, close };
  Kind kind = Kind::text;
  std::shared_ptr<const std::string> data = {};  // of a close: the reason
  uint16_t close_code = 0;                       // 0: the connection ends without a close frame
};

/// Serves one connection. Its functions are called one at a time and never wait: on the connection's thread,
/// or `next` and `ending` within `wake`. Pings, pongs and close frames of the client are answered for it.
class WebSocketHandler {
 public:
  /// What the connection does for its handler.
  class Socket {
   public:
    virtual ~Socket() = default;
    /// There is something to send, or room for messages again. From any thread, until `closed` returns. Hold
    /// no lock that `next` and `ending` take.
    virtual void wake() = 0;
    /// Runs what may wait on a thread of the pool. When the server stops, it waits a moment for its end.
    virtual Result<> start(const char* name, std::move_only_function<void()> work) = 0;
  };

  virtual ~WebSocketHandler() = default;
  virtual void opened(Socket& socket) = 0;
  virtual void receive(WebSocketMessage::Kind kind, std::string data) = 0;
  /// True while it takes no more messages: the client is held up.
  virtual bool full() const { return false; }
  /// The next message to send, asked for when the client has room; nothing for now. One of kind close is
  /// the last.
  virtual std::optional<WebSocketMessage> next() = 0;
  /// True once the last message is there: the client gets a few seconds to take what is left.
  virtual bool ending() const = 0;
  /// Follows every `opened`.
  virtual void closed() = 0;
};

/// The refusal of a request that doesn't properly ask for a WebSocket. The server checks it itself;
/// a handler does when something must not happen for such a request.
std::optional<Response> refuse_upgrade(const Request& request);

// For the server.

/// What answers the client's key in the upgrade.
std::string accept_key(std::string_view key);

/// Turns the bytes of a connection into messages and back.
class WebSocket {
 public:
  WebSocket(std::shared_ptr<WebSocketHandler> handler, size_t message_limit)
      : handler_(std::move(handler)), limit_(message_limit) {}

  WebSocketHandler& handler() const { return *handler_; }

  /// What the client has sent. Broken rules end the connection with the code that names them: 1009 for a
  /// message beyond the limit, counted over all its fragments.
  void put(std::string_view bytes);
  /// Goes on with what the handler had no room for.
  void read_on();
  /// True when nothing that was put waits to be read.
  bool input_done() const { return buffer_.empty(); }
  /// Put nothing more for now.
  bool full() const { return !over_ && handler_->full(); }

  struct Output {
    std::string bytes = {};
    std::shared_ptr<const std::string> data = {};  // a large text, which follows them
  };
  /// What is to be sent; empty for now, or for good when `over`.
  Output take();
  bool over() const { return over_; }

  /// Sends a ping. False when the last two weren't answered.
  bool ping();

 private:
  using Kind = WebSocketMessage::Kind;
  struct Frame {
    bool last;
    uint8_t opcode;
    std::string data;
  };

  std::string_view input() const { return std::string_view(buffer_).substr(used_); }
  std::optional<Frame> read_frame();
  uint16_t find_fault(uint8_t first, uint8_t second, uint64_t size) const;
  void take_frame(Frame frame);
  void take_control(const Frame& frame);
  void end(uint16_t code);

  const std::shared_ptr<WebSocketHandler> handler_;
  const size_t limit_;
  std::string buffer_;
  size_t used_ = 0;  // of the buffer
  std::string fragments_;
  std::optional<Kind> fragmented_;  // the kind of the message whose fragments are being read
  std::string control_;             // frames that go out before the handler's messages
  int unanswered_pings_ = 0;
  bool over_ = false;
};

}  // namespace corvid::http
