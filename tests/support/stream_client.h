// A page that follows the program over its stream socket.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/json.h"
#include "support/program.h"

namespace corvid::http {
class RawClient;
}

namespace corvid::test {

class StreamClient {
 public:
  explicit StreamClient(const Program& program, const std::string& query = "",
                        const std::string& cookie = "");
  ~StreamClient();

  void send(const Json& frame);
  /// Subscribes, and reads on until the answer: what came before it is in `events`.
  void subscribe(const std::string& channel, const Json& cursor = nullptr);

  /// The next frame of the server; null when the connection has ended.
  Json next();
  /// Reads on to the first frame with that `op`. Throws when there is none.
  Json next(std::string_view op);
  /// Reads on to the first event of that type, and returns it. Throws when there is none.
  Json event(std::string_view type);

  /// All events so far, as they came: objects with `seq` and `data`.
  const std::vector<Json>& events() const { return events_; }
  uint64_t last_seq() const;

 private:
  std::unique_ptr<http::RawClient> socket_;
  std::vector<Json> events_;
};

}  // namespace corvid::test
