// Logging in to the console with the web password.
#include "http/body.h"
#include "server/auth.h"
#include "server/routes/routes.h"

namespace corvid::server {
namespace {

http::Response get_status(AppState& state, http::Request& request) {
  JsonObject answer{{"enabled", state.password.has_value()},
                    {"authenticated", !state.password || read_auth_cookie(state, request)}};
  if (!state.password && state.reached_by_others) answer["exposed"] = true;
  return json_response(std::move(answer));
}

/// Gives the browser the cookie, or with an age of 0 takes it away.
http::Response cookie_response(std::string_view value, std::string_view age = "") {
  return {.headers = {{"Content-Type", "application/json"},
                      {"Set-Cookie", fmt::format("{}={}; Path=/; HttpOnly; SameSite=Strict{}",
                                                 auth_cookie_name, value, age)}},
          .body = R"({"ok":true})"};
}

http::Response refusal(int status, std::string_view message, std::chrono::seconds wait) {
  http::Response response =
      detailed_error_response(status, {{"error", message}, {"retryAfterMs", wait.count() * 1000}});
  response.headers.add("Retry-After", std::to_string(wait.count()));
  return response;
}

struct LoginBody {
  std::string password;
  static const FieldList fields;
};
constexpr Field login_body_fields[]{field<&LoginBody::password>("password")};
constexpr FieldList LoginBody::fields = login_body_fields;

http::Response log_in(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<LoginBody>(request));
  if (!state.password) return json_error_response(404, "Password authentication is disabled");
  // Judged under the lock: guesses that arrive together must not slip past the wait.
  const LoginAttempt attempt = state.login_throttle.with([&](LoginThrottle& throttle) {
    return throttle.attempt(request, body.password, *state.password, std::chrono::steady_clock::now());
  });
  switch (attempt.outcome) {
    case LoginAttempt::Outcome::accepted:
      return cookie_response(state.instance_id);
    case LoginAttempt::Outcome::wrong:
      return refusal(401, "Invalid password", attempt.wait);
    case LoginAttempt::Outcome::held_back:
      break;
  }
  return refusal(429, "Too many failed attempts", attempt.wait);
}

http::Response log_out(AppState& state, http::Request& request) {
  end_login(state, request);
  return cookie_response("", "; Max-Age=0");
}

constexpr Route rows[] = {
    {"GET", "/api/web-auth", get_status, Waits::never},
    {"POST", "/api/web-auth", log_in, Waits::never},
    {"DELETE", "/api/web-auth", log_out, Waits::never},
};

}  // namespace

const std::span<const Route> web_auth_routes = rows;

}  // namespace corvid::server
