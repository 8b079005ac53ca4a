// What HTTP's two directions share: header fields, and the requests and responses of the server.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/cancel.h"
#include "base/json.h"

namespace corvid {
class Descriptor;  // os/descriptor.h
}

namespace corvid::http {

/// Header fields in their order. Names compare without ASCII case.
class Headers {
 public:
  using Item = std::pair<std::string, std::string>;
  using value_type = Item;
  using const_iterator = std::vector<Item>::const_iterator;

  Headers() = default;
  Headers(std::initializer_list<Item> items) : items_(items) {}

  /// The first value of that name; nothing when there is none.
  const std::string* find(std::string_view name) const;
  /// The first value, or an empty text.
  std::string_view get(std::string_view name) const;
  /// The first value, unless it holds anything but printable ASCII and tabs. For headers that must
  /// be read: such a one counts as missing.
  std::optional<std::string_view> find_text(std::string_view name) const;
  bool has(std::string_view name) const { return find(name) != nullptr; }
  /// Replaces all values of that name.
  void set(std::string_view name, std::string value);
  void add(std::string name, std::string value) { items_.emplace_back(std::move(name), std::move(value)); }
  void remove(std::string_view name);

  const_iterator begin() const { return items_.begin(); }
  const_iterator end() const { return items_.end(); }
  size_t size() const { return items_.size(); }

 private:
  std::vector<Item> items_;
};

/// The text without the keys that a request's headers carry: services repeat those they refuse.
std::string hide_credentials(std::string text, const Headers& headers);

/// A request as a handler sees it.
struct Request {
  std::string method;
  std::string path;   // as sent, still percent-encoded, without the query
  std::string query;  // after "?", as sent
  Headers headers;
  /// Its other end, as `sender_part` has it.
  std::string sender;
  size_t body_limit = 0;  // the server's; who admits the request may lower it
  std::string body;       // read whole before the handler runs
  /// Values of the pattern's "{name}" and "{*name}" parts, percent-decoded, in order.
  std::vector<std::string> parameters;
  /// Fires when the client has gone or the server stops. It may also fire after the answer.
  CancelToken gone;
};

/// Writes a body of unknown length. Each call waits for a slow client; false when the connection is
/// over, and the handler should then return.
class BodyWriter {
 public:
  virtual ~BodyWriter() = default;
  virtual bool write(std::string_view bytes) = 0;
};

class WebSocketHandler;  // http/websocket.h

/// Bytes that live as long as the program, such as an embedded file.
struct StaticBody {
  std::string_view bytes;
  /// The same, gzipped by the build. Without this form it is never sent compressed.
  std::string_view gzipped = {};
};
/// Part of an open file, sent without holding it in memory.
struct FileBody {
  std::shared_ptr<const Descriptor> descriptor;
  uint64_t offset = 0;
  uint64_t length = 0;
};
/// Runs while the body is being sent. With `keep_alive`, silent stretches are filled by an empty
/// event-stream comment every 15 seconds; each write must then be whole events.
struct StreamBody {
  std::function<void(BodyWriter&)> write;
  bool keep_alive = false;
};
/// Answers the upgrade and hands the connection over.
struct WebSocketBody {
  std::shared_ptr<WebSocketHandler> handler;
  size_t message_limit = 1 << 20;
};

/// Content-Length, Transfer-Encoding, Connection and Date come from the server. It also leaves out
/// the body where there must be none, as for HEAD; a StreamBody isn't run then.
struct Response {
  int status = 200;
  Headers headers;
  std::variant<std::string, std::shared_ptr<const std::string>, StaticBody, FileBody, StreamBody,
               WebSocketBody>
      body;
  std::string reason = {};  // of a failure, for the log
};

Response text_response(int status, std::string text);  // text/plain; charset=utf-8

}  // namespace corvid::http
