// What a connection has yet to send.
#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "http/message.h"

namespace corvid::http {

/// It goes out in the order of the members. The bytes must stay where they are until then.
struct Outgoing {
  enum class Outcome : uint8_t {
    sent,
    turn_over,
    socket_full,
    file_shrank,  // so that the length in the head was wrong
    client_gone,
  };

  std::string_view head, body;
  FileBody file;

  bool has_bytes() const { return !head.empty() || !body.empty(); }
  /// Sends until nothing is left, the socket is full, or `turn` bytes are out, which it counts down.
  Outcome send(boost::asio::ip::tcp::socket& socket, size_t& turn);
  /// Moves what comes next into the buffer, without the head. Nothing when a file became shorter.
  std::optional<size_t> take(std::span<char> buffer);

 private:
  Outcome send_bytes(boost::asio::ip::tcp::socket& socket, size_t& turn);
  Outcome send_file(boost::asio::ip::tcp::socket& socket, size_t& turn);
};

}  // namespace corvid::http
