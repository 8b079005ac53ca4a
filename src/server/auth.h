// The access guard: which requests may reach a route. Any page that the user visits can send
// requests to this machine, so the guard stands before everything else.
#pragma once

#include <optional>
#include <string_view>

#include "base/cancel.h"
#include "http/message.h"

namespace corvid::server {

struct AppState;

/// Its value is the secret of this run, AppState::instance_id.
inline constexpr std::string_view auth_cookie_name = "corvid-auth";

/// The refusal, or nothing when the request may pass. Whoever hasn't logged in may send little.
std::optional<http::Response> access_guard(AppState& state, http::Request& request);

/// The request names this machine, an address of a local network, or an allowed host.
bool host_is_allowed(const AppState& state, const http::Headers& headers);
/// The request comes from a page of this server, or from no page at all.
bool origin_is_allowed(const http::Headers& headers);
/// The same for requests without an origin, such as those for images, by what the browser says of them. Any
/// page may link to the console.
bool site_is_allowed(const http::Request& request);
/// Served without a login.
bool is_public_path(std::string_view path);
/// The request carries the login cookie or the password as Basic credentials. Ask once for each request:
/// wrong ones are counted, and hold back their sender.
bool read_auth_cookie(AppState& state, const http::Request& request);

/// Fires when somebody logs out who has the same cookie as the request; never without one.
CancelToken end_of_login(const AppState& state, const http::Request& request);
/// Ends what has been opened with the request's cookie. It stays valid: pages that still have it come back.
void end_login(AppState& state, const http::Request& request);

}  // namespace corvid::server
