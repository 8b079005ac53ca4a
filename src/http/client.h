// Every outgoing HTTP request.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "base/cancel.h"
#include "base/result.h"
#include "http/message.h"

namespace corvid::http {

struct ClientRequest {
  std::string method = "GET";
  std::string url;
  Headers headers;
  std::shared_ptr<const std::string> body;  // shared by repeated attempts
  std::chrono::milliseconds connect_timeout{30'000};
  std::optional<std::chrono::milliseconds> request_timeout;  // until the response head is there
  std::optional<std::chrono::milliseconds> idle_timeout;     // between two pieces of the body
  bool follow_redirects = false;                             // never with a key in the headers
};

/// A response whose body is still arriving. Memory stays constant: a reader that doesn't read
/// stops the sender. Destroying it closes the connection unless the body was read to its end.
class ClientResponse {
 public:
  ClientResponse(ClientResponse&&) noexcept;
  ClientResponse& operator=(ClientResponse&&) noexcept;
  ~ClientResponse();

  int status() const;
  const Headers& headers() const;
  /// The next piece of the body, as it arrived; an empty text at its end.
  Result<std::string> read();
  /// The rest of the body; fails with kind too_large beyond `limit` bytes.
  Result<std::string> read_all(size_t limit);

 private:
  friend Result<ClientResponse> send(ClientRequest request, const CancelToken& cancel);
  struct Impl;
  explicit ClientResponse(std::unique_ptr<Impl> impl);
  std::unique_ptr<Impl> impl_;
};

/// Sends a request and waits for the response head. The token also ends reading the body. Errors
/// name the cause: "connection refused", "connection lost", "timed out", "getaddrinfo".
Result<ClientResponse> send(ClientRequest request, const CancelToken& cancel);

}  // namespace corvid::http
