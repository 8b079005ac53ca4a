#include "server/auth.h"

#include "base/log.h"
#include "base/text.h"
#include "os/ip_address.h"
#include "server/responses.h"
#include "server/state.h"

namespace corvid::server {
namespace {

constexpr std::string_view basic_user = "nimbo";

// What public paths take of people who haven't logged in.
constexpr size_t stranger_body_limit = 64 << 10;

constexpr size_t most_refusals_told = 50;

// Longer addresses are forgotten at the login: strangers would have each held several times.
constexpr size_t longest_way_back = 2000;

// Sign-in services send the browser here.
constexpr std::string_view oauth_callback_path = "/api/mcp/oauth/callback";

constexpr std::array<std::string_view, 11> public_paths{
    "/login",
    "/sw.js",
    "/favicon.ico",
    "/offline.html",
    "/provider-icons.svg",
    "/manifest.webmanifest",
    "/api/web-auth",
    "/api/desktop/alive",
    "/api/desktop/running",
    "/api/desktop/terminals",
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

bool has_session_cookie(const AppState& state, const http::Request& request) {
  const auto cookies = request.headers.find_text("Cookie");
  if (!cookies) return false;
  for (std::string_view cookie : split(*cookies, ';')) {
    cookie = trim(cookie);
    const size_t equals = cookie.find('=');
    if (equals == std::string_view::npos || cookie.substr(0, equals) != auth_cookie_name) continue;
    if (equals_in_constant_time(trim(cookie.substr(equals + 1)), state.instance_id)) return true;
  }
  return false;
}

bool has_basic_credentials(AppState& state, const http::Request& request) {
  constexpr std::string_view scheme = "Basic ";
  const auto header = request.headers.find_text("Authorization");
  if (!state.password || !header || !header->starts_with(scheme)) return false;
  const std::string given = base64_decode(header->substr(scheme.size())).value_or("");
  const std::string right = fmt::format("{}:{}", basic_user, *state.password);
  const LoginAttempt attempt = state.header_throttle.with([&](LoginThrottle& throttle) {
    return throttle.attempt(request, given, right, std::chrono::steady_clock::now());
  });
  if (attempt.outcome == LoginAttempt::Outcome::wrong && attempt.wait == shortest_login_wait)
    log_warn("corvid::auth",
             "Somebody guesses passwords in request headers, and has to wait between them from now on",
             {{"address", attempt.sender}});
  return attempt.outcome == LoginAttempt::Outcome::accepted;
}

/// Each name is told once. Any page can cause such lines, so there is a limit.
void tell_refusal(AppState& state, std::string_view message, std::string_view key, std::string_view name) {
  const std::string text(first_bytes(name, 200));
  const bool is_new = state.refusals_told.with([&](std::set<std::string>& told) {
    return told.size() < most_refusals_told && told.insert(fmt::format("{} {}", key, text)).second;
  });
  if (is_new) log_warn("corvid::auth", message, {{key, text}});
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
  const bool opens_page = says("Sec-Fetch-Mode", "navigate") &&
                          // The console's service worker asks in the browser's place.
                          (says("Sec-Fetch-Dest", "document") || says("Sec-Fetch-Dest", "empty"));
  return opens_page && request.method == "GET" && !request.path.starts_with("/api/");
}

bool is_public_path(std::string_view path) {
  return std::ranges::find(public_paths, path) != public_paths.end() || path.starts_with("/assets/") ||
         path.starts_with("/icons/");
}

bool read_auth_cookie(AppState& state, const http::Request& request) {
  return has_session_cookie(state, request) || has_basic_credentials(state, request);
}

CancelToken end_of_login(const AppState& state, const http::Request& request) {
  if (!has_session_cookie(state, request)) return CancelToken::none();
  return state.login_end.with([](const CancelToken& end) { return end; });
}

void end_login(AppState& state, const http::Request& request) {
  if (has_session_cookie(state, request))
    state.login_end.with([](CancelToken& end) { return std::exchange(end, {}); }).cancel();
}

std::optional<http::Response> access_guard(AppState& state, http::Request& request) {
  if (!host_is_allowed(state, request.headers)) {
    tell_refusal(state, "Refused a request for a host that isn't allowed. NIMBO_WEB_ALLOWED_HOSTS lets it in",
                 "host", host_name(request.headers.get("Host")));
    return json_error_response(403, "Untrusted host");
  }
  if (!origin_is_allowed(request.headers)) {
    tell_refusal(
        state,
        "Refused a request from a page of another origin. A proxy in between must pass `Host` on unchanged",
        "origin", request.headers.get("Origin"));
    return json_error_response(403, "Untrusted origin");
  }
  if (!site_is_allowed(request)) return json_error_response(403, "Untrusted origin");
  if (!state.password) return std::nullopt;
  if (is_public_path(request.path)) {
    if (!has_session_cookie(state, request))
      request.body_limit = std::min(request.body_limit, stranger_body_limit);
    return std::nullopt;
  }
  if (read_auth_cookie(state, request)) return std::nullopt;
  if (request.path.starts_with("/api/")) return json_error_response(401, "Authentication required");

  std::string target = request.query.empty() ? request.path : request.path + '?' + request.query;
  if (target.size() > longest_way_back) target = "/";
  return http::Response{.status = 302,
                        .headers = {{"Location", "/login?next=" + percent_encode(target, "/")}}};
}

}  // namespace corvid::server
