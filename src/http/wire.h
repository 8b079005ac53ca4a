// HTTP/1.1 as it stands on the wire: reading requests and writing the heads of responses.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "http/message.h"

namespace corvid::http {

/// Takes requests out of a connection's bytes, one after another.
class RequestReader {
 public:
  enum class Event : uint8_t {
    need_more,
    head,  // the request's head is complete; go on for its body
    done,
    malformed,
    head_too_large,
    body_too_large,
  };

  /// Fills `request`, which must outlive the reader.
  RequestReader(Request& request, size_t body_limit);
  ~RequestReader();

  /// Goes on to the next event and takes what it used off the front of `input`.
  Event read(std::string_view& input);
  /// Begins the next request.
  void reset();

  bool started() const;  // part of a request has been read
  bool head_complete() const;

  // Of a request whose head is complete.
  bool keep_alive() const;
  bool body_too_large() const;
  bool http_1_0() const;
  bool body_complete() const;
  bool expects_continue() const;

 private:
  struct Impl;
  std::unique_ptr<Impl> impl_;
};

/// What a client is told whose request can't be read.
Response refusal_of(RequestReader::Event fault);

/// "Not Found" for 404; says so when a code has no name.
std::string_view status_reason(int status);

/// How the end of a response's body is told.
enum class Framing : uint8_t { no_body, length, chunks, until_close };

struct HeadOptions {
  Framing framing = Framing::no_body;
  uint64_t length = 0;
  bool keep_alive = true;
  bool http_1_0 = false;
  std::string_view date;
};

/// Appends status line and header fields.
void append_head(std::string& text, const Response& response, const HeadOptions& options);

// For each version of HTTP.

/// The most that a request's head may hold.
inline constexpr size_t head_limit = 64 << 10;
inline constexpr size_t field_limit = 200;

/// Takes a path and what follows its "?".
void set_target(Request& request, std::string_view target);

/// Fields that the server sets, whatever a response says.
bool is_framing_field(std::string_view name);

}  // namespace corvid::http
