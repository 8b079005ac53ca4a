#include "server/auth.h"

#include "base/text.h"
#include "os/ip_address.h"
#include "server/responses.h"
#include "server/state.h"

namespace corvid::server {
namespace {

constexpr std::string_view basic_user = "nimbo";

// Sign-in services send the browser here.
constexpr std::string_view oauth_callback_path = "/api/mcp/oauth/callback";

constexpr std::array<std::string_view, 10> public_paths{
    "/login",
    "/sw.js",
    "/favicon.ico",
    "/offline.html",
    "/provider-icons.svg",
    "/manifest.webmanifest",
    "/api/web-auth",
    "/api/desktop/alive",
    "/api/desktop/running",
    oauth_callback_path,
};

/// Without port and brackets.
std::string_view host_name(std::string_view host) {
  host = trim(host);
  if (host.starts_with('[')) {
    host.remove_prefix(std::min(host.find_first_not_of('['), host.size()));
    return host.substr(0, host.find(']'));
  }
  return host.substr(0, host.find_first_of("]:"));
}

/// By address only: anyone can own a name that begins like one.
bool is_local_network_address(std::string_view name) {
  return (name.starts_with("10.") || name.starts_with("192.168.") || name.starts_with("172.")) &&
         is_ipv4_address(std::string(name));
}

bool has_session_cookie(const AppState& state, const http::Headers& headers) {
  const auto cookies = headers.find_text("Cookie");
  if (!cookies) return false;
  for (std::string_view cookie : split(*cookies, ';')) {
    cookie = trim(cookie);
    const size_t equals = cookie.find('=');
    if (equals == std::string_view::npos || cookie.substr(0, equals) != auth_cookie_name) continue;
    if (equals_in_constant_time(trim(cookie.substr(equals + 1)), state.instance_id)) return true;
  }
  return false;
}

bool has_basic_credentials(const AppState& state, const http::Headers& headers) {
  constexpr std::string_view scheme = "Basic ";
  const auto header = headers.find_text("Authorization");
  if (!state.password || !header || !header->starts_with(scheme)) return false;
  const auto credentials = base64_decode(header->substr(scheme.size()));
  if (!credentials) return false;
  const size_t colon = credentials->find(':');
  return colon != std::string::npos && credentials->substr(0, colon) == basic_user &&
         equals_in_constant_time(credentials->substr(colon + 1), *state.password);
}

}  // namespace

bool host_is_allowed(const AppState& state, const http::Headers& headers) {
  const auto host = headers.find_text("Host");
  if (!host) return true;
  const std::string_view name = host_name(*host);
  return is_local_network_address(name) ||
         std::ranges::any_of(state.allowed_hosts, [&](const std::string& allowed) {
           return equals_ignoring_ascii_case(allowed, name) || allowed == *host;
         });
}

bool origin_is_allowed(const http::Headers& headers) {
  const auto origin = headers.find_text("Origin");
  if (!origin) return true;
  const auto host = headers.find_text("Host");
  if (!host) return false;
  for (const std::string_view scheme : {"http://", "https://"})
    if (origin->starts_with(scheme)) return equals_ignoring_ascii_case(origin->substr(scheme.size()), *host);
  return false;
}

bool site_is_allowed(const http::Request& request) {
  const auto says = [&](std::string_view name, std::string_view value) {
    return request.headers.get(name) == value;
  };
  if (!says("Sec-Fetch-Site", "cross-site") || request.path == oauth_callback_path) return true;
  const bool opens_page = says("Sec-Fetch-Mode", "navigate") && says("Sec-Fetch-Dest", "document");
  return opens_page && request.method == "GET" && !request.path.starts_with("/api/");
}

bool is_public_path(std::string_view path) {
  return std::ranges::find(public_paths, path) != public_paths.end() || path.starts_with("/assets/") ||
         path.starts_with("/icons/");
}

bool read_auth_cookie(const AppState& state, const http::Headers& headers) {
  return has_session_cookie(state, headers) || has_basic_credentials(state, headers);
}

std::optional<http::Response> access_guard(const AppState& state, const http::Request& request) {
  if (!host_is_allowed(state, request.headers)) return json_error_response(403, "Untrusted host");
  if (!origin_is_allowed(request.headers) || !site_is_allowed(request))
    return json_error_response(403, "Untrusted origin");
  if (!state.password || is_public_path(request.path) || read_auth_cookie(state, request.headers))
    return std::nullopt;
  if (request.path.starts_with("/api/")) return json_error_response(401, "Authentication required");

  const std::string target = request.query.empty() ? request.path : request.path + '?' + request.query;
  return http::Response{.status = 302,
                        .headers = {{"Location", "/login?next=" + percent_encode(target, "/")}}};
}

}  // namespace corvid::server
