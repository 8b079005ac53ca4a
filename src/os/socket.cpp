#include "os/socket.h"

#include <netdb.h>
#include <netinet/tcp.h>
#include <sys/sendfile.h>
#include <sys/socket.h>

#include "os/error.h"

namespace corvid {
namespace {

Result<Descriptor> bind_and_listen(const addrinfo& address) {
  Descriptor listener(socket(address.ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  // A port whose last connections linger can be bound again at once.
  const int on = 1;
  setsockopt(listener.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  if (bind(listener.get(), address.ai_addr, address.ai_addrlen) == 0 &&
      listen(listener.get(), SOMAXCONN) == 0)
    return listener;
  return fail_system();
}

}  // namespace

Result<Descriptor> listen_on(const std::string& host, uint16_t port) {
  const addrinfo hints{.ai_flags = AI_PASSIVE, .ai_socktype = SOCK_STREAM};
  addrinfo* addresses = nullptr;
  if (const int failure = getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &addresses))
    return fail("could not resolve {}: {}", host, gai_strerror(failure));
  Result<Descriptor> result = fail("could not resolve {} to any address", host);
  for (const addrinfo* address = addresses; address && !result; address = address->ai_next)
    result = bind_and_listen(*address);
  freeaddrinfo(addresses);
  return result;
}

SocketAddress local_address(const Descriptor& socket) {
  sockaddr_storage address{};
  socklen_t size = sizeof address;
  char host[NI_MAXHOST], port[NI_MAXSERV];
  if (getsockname(socket.get(), reinterpret_cast<sockaddr*>(&address), &size) != 0 ||
      getnameinfo(reinterpret_cast<sockaddr*>(&address), size, host, sizeof host, port, sizeof port,
                  NI_NUMERICHOST | NI_NUMERICSERV) != 0)
    return {};
  const char* form = address.ss_family == AF_INET6 ? "[{}]:{}" : "{}:{}";
  return {static_cast<uint16_t>(std::stoi(port)), fmt::format(fmt::runtime(form), host, port)};
}

Descriptor accept_client(int listener) {
  Descriptor client(accept4(listener, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
  const int on = 1;
  if (client) setsockopt(client.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  return client;
}

void limit_unsent(int socket, int bytes) {
  setsockopt(socket, IPPROTO_TCP, TCP_NOTSENT_LOWAT, &bytes, sizeof bytes);
}

int64_t receive_some(int socket, std::span<char> buffer) {
  return recv(socket, buffer.data(), buffer.size(), 0);
}

int64_t send_file(int socket, const Descriptor& file, uint64_t offset, uint64_t length) {
  off_t position = static_cast<off_t>(offset);
  return sendfile(socket, file.get(), &position, length);
}

}  // namespace corvid
