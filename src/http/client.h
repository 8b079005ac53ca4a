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

/// Who has answered, as the connection tells: any name can have the address of this machine.
struct Peer {
  /// On this machine's loopback interface, at another address of this machine, or elsewhere. Each may lead us
  /// to its like and to those behind it, but not to those before it.
  enum class Place { here, own, elsewhere };

  std::string host;     // as it was asked for
  std::string address;  // where it was found
  bool is_own = false;  // our end of the connection has the same one

  Place place() const;
};

struct ClientRequest {
  std::string method = "GET";
  std::string url;  // a user name and password in it go out as Basic credentials
  Headers headers;
  std::shared_ptr<const std::string> body;  // shared by repeated attempts, never copied
  std::chrono::milliseconds connect_timeout{30'000};
  std::optional<std::chrono::milliseconds> request_timeout;  // until the response head is there
  std::optional<std::chrono::milliseconds> idle_timeout;     // how long one `read` may wait
  std::optional<std::chrono::milliseconds> total_timeout;    // head and body together
  bool follow_redirects = false;                             // up to 10; never with a key in the headers
  /// The server that has named this address, if one did, by a redirect or in a document. One elsewhere can't
  /// send us to this machine, neither with this address nor by the redirects that follow.
  std::optional<Peer> named_by = {};
};

/// A response whose body is still arriving. Memory stays constant: a reader that doesn't read
/// stops the sender. Destroying it closes the connection unless the body has arrived whole.
class ClientResponse {
 public:
  ClientResponse(ClientResponse&&) noexcept;
  ClientResponse& operator=(ClientResponse&&) noexcept;
  ~ClientResponse();

  int status() const;
  const Headers& headers() const;
  const Peer& peer() const;
  /// Waits for `read` to have something to tell, until then. False when nothing has come.
  bool wait_until(std::chrono::steady_clock::time_point time);
  /// All that has arrived since the last call, waiting for it if need be; an empty text at the
  /// end. For one thread at a time.
  Result<std::string> read();
  /// The rest of the body; fails with kind too_large beyond `limit` bytes.
  Result<std::string> read_all(size_t limit);

 private:
  friend Result<ClientResponse> send(ClientRequest request, const CancelToken& cancel);
  struct Impl;
  explicit ClientResponse(std::unique_ptr<Impl> impl);
  std::unique_ptr<Impl> impl_;
};

/// Sends a request and waits for the response head. The token also ends reading the body.
///
/// Errors name the cause, and callers look for these phrases where another try makes sense:
/// "connection refused", "connection lost", "timed out", "getaddrinfo", "network error". Kind
/// `invalid` means that the URL or a header can't be sent; nothing was. No error text holds a
/// header's value, a password or a URL's query.
Result<ClientResponse> send(ClientRequest request, const CancelToken& cancel);

}  // namespace corvid::http
