// The HTTP server: reads requests, runs one handler for each on the task pool, writes the answers.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/cancel.h"
#include "base/result.h"
#include "http/message.h"

namespace corvid::http {

struct ServerOptions {
  std::string host = "127.0.0.1";  // a name is resolved; the first address that can be bound counts
  uint16_t port = 0;               // 0: any free one
  size_t body_limit = 134'217'728;
  /// Sees each request before its body is read. An answer from here is final.
  std::function<std::optional<Response>(Request&)> admit;
  /// May block; an exception that escapes it answers 500.
  std::function<Response(Request&)> handle;
  /// True for requests whose handler never waits: it then runs where the request was read.
  std::function<bool(const Request&)> immediate;
};

/// HTTP/1.1 with keep-alive. Construction binds and listens; requests are served at once.
class Server {
 public:
  static Result<std::unique_ptr<Server>> start(ServerOptions options);
  ~Server();  // stops without delay

  uint16_t port() const;
  std::string address() const;  // "127.0.0.1:30151"

  /// Accepts nothing more, fires every request's token, and waits for answers under way until
  /// `grace` is over. Then connections are cut; a handler that ignores its token is left behind.
  void stop(std::chrono::milliseconds grace);

 private:
  struct Impl;
  explicit Server(std::unique_ptr<Impl> impl);
  std::unique_ptr<Impl> impl_;
};

}  // namespace corvid::http
