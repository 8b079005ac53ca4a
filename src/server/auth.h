// The access guard: which requests may reach a route. Any page that the user visits can send
// requests to this machine, so the guard stands before everything else.
#pragma once

#include <optional>
#include <string_view>

#include "http/message.h"

namespace corvid::server {

struct AppState;

/// Its value is the secret of this run, AppState::instance_id.
inline constexpr std::string_view auth_cookie_name = "corvid-auth";

/// The refusal, or nothing when the request may pass.
std::optional<http::Response> access_guard(const AppState& state, const http::Request& request);

/// The request names this machine, an address of a local network, or an allowed host.
bool host_is_allowed(const AppState& state, const http::Headers& headers);
/// The request comes from a page of this server, or from no page at all.
bool origin_is_allowed(const http::Headers& headers);
/// The same for requests without an origin, such as those for images, by what the browser says of them. Any
/// page may link to the console.
bool site_is_allowed(const http::Request& request);
/// Served without a login.
bool is_public_path(std::string_view path);
/// The request carries the login cookie or the password as Basic credentials.
bool read_auth_cookie(const AppState& state, const http::Headers& headers);

}  // namespace corvid::server
