// TCP sockets that listen. No descriptor made here is ever inherited by a child process.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "base/result.h"
#include "os/descriptor.h"

namespace corvid {

/// A listening socket that never blocks. `host` is an address or a name, of which the first address
/// that can be bound counts; port 0 takes any free one. The kind of an error is busy when the
/// address is in use, and permission_denied when the system refuses it.
Result<Descriptor> listen_on(const std::string& host, uint16_t port);

struct SocketAddress {
  uint16_t port = 0;
  std::string text;  // "127.0.0.1:30151", "[::1]:30151"
};
SocketAddress local_address(const Descriptor& socket);

/// The next client, as a socket that never blocks; nothing, and errno, when there is none.
Descriptor accept_client(int listener);

/// Lets no more than so many bytes wait in the system for the line. Usually those are megabytes, and whatever
/// is said behind them comes as late.
void limit_unsent(int socket, int bytes);

/// Takes what has arrived. The number of bytes, 0 at the end of the connection, -1 with errno.
int64_t receive_some(int socket, std::span<char> buffer);

/// Sends part of a file without holding it in memory. The number of bytes sent, 0 at the end of the
/// file, -1 with errno.
int64_t send_file(int socket, const Descriptor& file, uint64_t offset, uint64_t length);

}  // namespace corvid
