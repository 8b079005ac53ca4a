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

/// Appends status line and header fields. False, and nothing appended, when a field holds a
/// character that would let it forge other fields.
bool append_head(std::string& text, const Response& response, const HeadOptions& options);

}  // namespace corvid::http
