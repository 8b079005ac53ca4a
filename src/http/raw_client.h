// For tests: a server, and a client that says exactly what it is told, right or wrong, over a real socket.
#pragma once

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>
#include <string_view>

#include "http/server.h"

namespace corvid::http {

inline std::unique_ptr<Server> serve(std::function<Response(Request&)> handle, ServerOptions options = {}) {
  options.handle = std::move(handle);
  auto server = Server::start(std::move(options));
  if (!server) throw std::runtime_error(server.error().message);
  return *std::move(server);
}

class RawClient {
 public:
  explicit RawClient(uint16_t port) : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    const timeval patience{.tv_sec = 60};  // a test that would hang fails instead
    setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    EXPECT_EQ(connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  }
  ~RawClient() { ::close(socket_); }
  RawClient(const RawClient&) = delete;
  RawClient& operator=(const RawClient&) = delete;

  /// False when the server has closed the connection.
  bool send(std::string_view bytes) {
    while (!bytes.empty()) {
      const ssize_t sent = ::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
      if (sent < 0) return false;
      bytes.remove_prefix(sent);
    }
    return true;
  }

  /// Everything up to and with `end`; less when the connection ends before.
  std::string read_until(std::string_view end) {
    size_t found;
    while ((found = input_.find(end)) == std::string::npos)
      if (!receive()) return std::exchange(input_, {});
    return take(found + end.size());
  }
  std::string read(size_t size) {
    while (input_.size() < size && receive()) {
    }
    return take(std::min(size, input_.size()));
  }
  std::string read_to_end() {
    while (receive()) {
    }
    return std::exchange(input_, {});
  }

  /// One response with Content-Length: its status line and body.
  std::string read_answer() {
    const std::string head = read_until("\r\n\r\n");
    const size_t length = head.find("Content-Length: ");
    const std::string body = length == head.npos ? "" : read(std::stoul(head.substr(length + 16)));
    return head.substr(0, head.find("\r\n")) + "\n" + body;
  }

 private:
  bool receive() {
    char bytes[65536];
    const ssize_t size = recv(socket_, bytes, sizeof bytes, 0);
    EXPECT_FALSE(size < 0 && errno == EAGAIN) << "the server says nothing";
    if (size > 0) input_.append(bytes, size);
    return size > 0;
  }
  std::string take(size_t size) {
    std::string taken = input_.substr(0, size);
    input_.erase(0, size);
    return taken;
  }

  const int socket_;
  std::string input_;
};

}  // namespace corvid::http
