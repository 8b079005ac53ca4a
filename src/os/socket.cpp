#include "os/socket.h"

#include <netdb.h>
#include <netinet/tcp.h>
#include <sys/sendfile.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace corvid::os {
namespace {

int bind_and_listen(const addrinfo& address) {
  const int listener = socket(address.ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (listener < 0) return -1;
  // A port whose last connections linger can be bound again at once.
  const int on = 1;
  setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  if (bind(listener, address.ai_addr, address.ai_addrlen) == 0 && listen(listener, SOMAXCONN) == 0)
    return listener;
  const int cause = errno;
  close(listener);
  errno = cause;
  return -1;
}

ErrorKind kind_of(int cause) {
  if (cause == EADDRINUSE) return ErrorKind::busy;
  if (cause == EACCES || cause == EPERM) return ErrorKind::permission_denied;
  return ErrorKind::other;
}

}  // namespace

Result<int> listen_on(const std::string& host, uint16_t port) {
  const addrinfo hints{.ai_flags = AI_PASSIVE, .ai_socktype = SOCK_STREAM};
  addrinfo* addresses = nullptr;
  if (const int failure = getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &addresses))
    return fail("could not resolve {}: {}", host, gai_strerror(failure));
  int listener = -1;
  for (const addrinfo* address = addresses; address && listener < 0; address = address->ai_next)
    listener = bind_and_listen(*address);
  const int cause = errno;
  freeaddrinfo(addresses);
  if (listener < 0) return fail(kind_of(cause), "{}", std::strerror(cause));
  return listener;
}

SocketAddress local_address(int socket) {
  sockaddr_storage address{};
  socklen_t size = sizeof address;
  char host[NI_MAXHOST], port[NI_MAXSERV];
  if (getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size) != 0 ||
      getnameinfo(reinterpret_cast<sockaddr*>(&address), size, host, sizeof host, port, sizeof port,
                  NI_NUMERICHOST | NI_NUMERICSERV) != 0)
    return {};
  const char* form = address.ss_family == AF_INET6 ? "[{}]:{}" : "{}:{}";
  return {static_cast<uint16_t>(std::stoi(port)), fmt::format(fmt::runtime(form), host, port)};
}

int accept_client(int listener) {
  const int client = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
  const int on = 1;
  if (client >= 0) setsockopt(client, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  return client;
}

int64_t send_file(int socket, int file, uint64_t offset, uint64_t length) {
  off_t position = static_cast<off_t>(offset);
  return sendfile(socket, file, &position, length);
}

}  // namespace corvid::os
