// The whole HTTP surface: from a request to its answer, without a socket.
#pragma once

#include <string_view>
#include <vector>

#include "http/router.h"
#include "http/server.h"
#include "server/routes/routes.h"

namespace corvid::server {

/// Sets the headers that all answers have or that depend on the path, in place of any that the handler gave.
void apply_response_headers(std::string_view path, http::Headers& headers);

/// A request passes the access guard, then reaches its route or one of the two fallbacks: the
/// API's 404 and the web console. Any thread may call these.
class App {
 public:
  explicit App(AppState& state);

  /// The guard's refusal, before the body is read.
  std::optional<http::Response> admit(http::Request& request) const;
  http::Response handle(http::Request& request) const;
  /// The handler of this request never waits.
  bool immediate(const http::Request& request) const;

 private:
  http::Response dispatch(http::Request& request) const;
  http::Response answer(const Route& route, http::Request& request) const;

  AppState& state_;
  std::vector<Route> routes_;
  http::Router router_;
};

}  // namespace corvid::server
