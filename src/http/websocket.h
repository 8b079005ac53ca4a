// One WebSocket connection of the server, read and written at the same time by two threads.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/cancel.h"
#include "http/message.h"

namespace corvid::http {

/// Ping, pong and the closing reason are left to the caller. One thread may read while others write.
class WebSocket {
 public:
  enum class Kind : uint8_t { text, binary, ping, pong, close };
  struct Message {
    Kind kind;
    std::string data;  // of a close: the reason
    uint16_t close_code = 0;
  };

  virtual ~WebSocket() = default;
  /// The next message; nothing when the connection is over or the token fired. Broken rules end
  /// the connection with the code that names them: 1009 for a message beyond the limit, counted
  /// over all its fragments.
  virtual std::optional<Message> read(const CancelToken& cancel) = 0;
  /// Waits for a slow client. False when the connection is over or the token fired.
  virtual bool write(Kind kind, std::string_view data, const CancelToken& cancel) = 0;
  /// Sends a close frame without waiting; further writes fail. Reading goes on until the client's
  /// own close frame.
  virtual void close(uint16_t code, std::string_view reason) = 0;
};

/// The refusal of a request that doesn't properly ask for a WebSocket. The server checks it itself;
/// a handler does when something must not happen for such a request.
std::optional<Response> refuse_upgrade(const Request& request);

// For the server.

/// What answers the client's key in the upgrade.
std::string accept_key(std::string_view key);
class Duplex;
std::unique_ptr<WebSocket> make_websocket(Duplex& duplex, size_t message_limit);

}  // namespace corvid::http
