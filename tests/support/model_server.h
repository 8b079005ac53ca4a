// A scripted HTTP server to test against: it answers as it is told, misbehaves as it is told, and
// keeps all that it is asked.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/cancel.h"
#include "http/message.h"
#include "os/descriptor.h"

namespace corvid::test {

/// Holds up a reply until the test opens it. Copies are the same gate.
class Gate {
 public:
  Gate();
  void open() const;

 private:
  friend struct Exchange;
  std::shared_ptr<const Descriptor> event_;
};

/// Ends the connection at once: as if the service had closed it, or as if it had crashed.
struct Cut {
  bool reset = false;
};
/// Says nothing more until the client hangs up.
struct Silence {};
/// One piece many times.
struct Repeat {
  std::string piece;
  size_t count;
};
/// A text is a piece of the body, sent at once. The head goes out with the first piece, which may be
/// empty; what stands before it holds up the head as well. A time is a pause: for trying things by hand,
/// tests have gates.
using Step = std::variant<std::string, Repeat, Gate, std::chrono::milliseconds, Cut, Silence>;

struct Reply {
  int status = 200;
  http::Headers headers;  // with Content-Length the pieces go out bare, else as chunks
  std::vector<Step> steps;
  bool raw = false;  // the pieces are all that is sent: the head stands in them
};

/// A request as it came.
struct RecordedRequest {
  std::string method;
  std::string target;
  std::vector<std::string> header_lines;  // in their order
  std::string body;
  std::chrono::steady_clock::time_point time;
  size_t connection = 0;  // requests with the same number shared a connection

  /// The value of the first header of that name.
  std::string_view header(std::string_view name) const;

  /// Waits up to 30 seconds for the client to hang up before the reply was over.
  bool hung_up() const { return !hung_up_.sleep_for(std::chrono::seconds(30)); }
  /// Waits as long for the client to stop reading. Nothing more is sent while it doesn't.
  bool stopped_reading() const { return !stopped_reading_.sleep_for(std::chrono::seconds(30)); }
  size_t bytes_sent() const { return bytes_sent_; }

 private:
  friend struct Exchange;
  CancelToken hung_up_;
  CancelToken stopped_reading_;
  std::atomic<size_t> bytes_sent_ = 0;
};

class ModelServer {
 public:
  /// Turns a request into its reply. Called in the thread of its connection.
  using Handler = std::function<Reply(const RecordedRequest&)>;

  explicit ModelServer(Handler handler, uint16_t port = 0);  // 0: any free one
  /// Every request gets this reply.
  explicit ModelServer(Reply reply);
  ~ModelServer();

  /// "http://127.0.0.1:PORT" and the path.
  std::string url(std::string_view path = "/") const;

  /// From now on new connections are refused, or accepted again.
  void refuse_connections();
  void accept_connections();

  /// Waits up to 30 seconds for the request of that number, counted from 0; null if none came.
  std::shared_ptr<const RecordedRequest> request(size_t index) const;
  size_t request_count() const;

 private:
  struct Impl;
  std::unique_ptr<Impl> impl_;
};

}  // namespace corvid::test
