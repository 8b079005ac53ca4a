#include "http/outgoing.h"

#include <array>
#include <boost/asio/buffer.hpp>

#include "os/descriptor.h"
#include "os/socket.h"

namespace corvid::http {
namespace {

namespace asio = boost::asio;

Outgoing::Outcome outcome_of(const boost::system::error_code& error) {
  const bool goes_on = error == asio::error::would_block || error == asio::error::interrupted;
  return goes_on ? Outgoing::Outcome::socket_full : Outgoing::Outcome::client_gone;
}

}  // namespace

Outgoing::Outcome Outgoing::send(asio::ip::tcp::socket& socket, size_t& turn) {
  const Outcome outcome = send_bytes(socket, turn);
  return outcome == Outcome::sent ? send_file(socket, turn) : outcome;
}

std::optional<size_t> Outgoing::take(std::span<char> buffer) {
  if (!body.empty()) {
    const size_t size = body.copy(buffer.data(), buffer.size());
    body.remove_prefix(size);
    return size;
  }
  const size_t size = std::min<uint64_t>(file.length, buffer.size());
  if (size == 0) return 0;
  if (read_at(*file.descriptor, file.offset, buffer.first(size)).value_or(0) < size) return std::nullopt;
  file.offset += size;
  file.length -= size;
  return size;
}

Outgoing::Outcome Outgoing::send_bytes(asio::ip::tcp::socket& socket, size_t& turn) {
  while (has_bytes()) {
    if (turn == 0) return Outcome::turn_over;
    const std::array buffers{asio::const_buffer(head.data(), head.size()),
                             asio::const_buffer(body.data(), body.size())};
    boost::system::error_code error;
    const size_t sent = socket.write_some(buffers, error);
    if (error) return outcome_of(error);
    const size_t of_head = std::min(sent, head.size());
    head.remove_prefix(of_head);
    body.remove_prefix(sent - of_head);
    turn -= std::min(turn, sent);
  }
  return Outcome::sent;
}

Outgoing::Outcome Outgoing::send_file(asio::ip::tcp::socket& socket, size_t& turn) {
  while (file.length > 0) {
    if (turn == 0) return Outcome::turn_over;
    const int64_t sent = corvid::send_file(socket.native_handle(), *file.descriptor, file.offset,
                                           std::min<uint64_t>(file.length, turn));
    if (sent < 0) return outcome_of({errno, boost::system::system_category()});
    if (sent == 0) return Outcome::file_shrank;
    file.offset += sent;
    file.length -= sent;
    turn -= sent;
  }
  return Outcome::sent;
}

}  // namespace corvid::http
