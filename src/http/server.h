// The HTTP server: reads requests, runs one handler for each on the task pool, writes the answers.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/cancel.h"
#include "base/result.h"
#include "http/message.h"

namespace corvid::http {

/// When connections are closed on which nothing happens. Handlers and slow readers have any time.
struct Patience {
  std::chrono::milliseconds idle{75'000};    // between two requests
  std::chrono::milliseconds head{30'000};    // from a request's first byte to the end of its head
  std::chrono::milliseconds body{60'000};    // for the next piece of a body
  std::chrono::milliseconds stream{15'000};  // until a silent event stream gets a comment
  std::chrono::milliseconds ping{25'000};    // between pings of a WebSocket; it ends when two stay unanswered
};

struct ServerOptions {
  std::string host = "127.0.0.1";  // a name is resolved; the first address that can be bound counts
  uint16_t port = 0;               // 0: any free one
  size_t body_limit = 134'217'728;
  /// Sees each request before its body is read. An answer from here is final. Must not wait.
  std::function<std::optional<Response>(Request&)> admit;
  /// May block; an exception that escapes it answers 500. The request lives until its answer has
  /// been sent, so a stream may go on using it.
  std::function<Response(Request&)> handle;
  /// True for requests whose handler never waits: it then runs where the request was read.
  std::function<bool(const Request&)> immediate;
  Patience patience = {};
};

/// HTTP/1.1 with keep-alive, and HTTP/2 for clients that begin with it. The program must ignore SIGPIPE. Each
/// request leaves debug records with the target "http::server", and an error record when its answer is a
/// server error.
///
/// To end in order, call `stop_accepting`, tell the open streams to say goodbye, then call `drain` and
/// `stop`.
class Server {
 public:
  /// Binds, listens and serves at once. An address in use is an error of kind busy.
  static Result<std::unique_ptr<Server>> start(ServerOptions options);
  /// Stops without delay, then waits for the handlers still running, unless `stop` gave them up.
  ~Server();

  uint16_t port() const;
  std::string address() const;  // "127.0.0.1:30151", "[::1]:30151"

  /// Accepts no more connections.
  void stop_accepting();

  /// The same, and closes idle connections; answers under way, streams among them, go on undisturbed.
  /// Waits for their end. False when some are still open after `grace`.
  bool drain(std::chrono::milliseconds grace);

  /// Fires every request's token. Handlers may still write their last words until `grace` is over;
  /// then the connections are cut. False when a handler ignores even that: it is left behind, and
  /// what it uses must live until the process ends.
  bool stop(std::chrono::milliseconds grace);

 private:
  struct Impl;
  explicit Server(std::unique_ptr<Impl> impl);
  std::unique_ptr<Impl> impl_;
};

}  // namespace corvid::http
