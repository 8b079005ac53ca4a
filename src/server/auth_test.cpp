/*
 * Sends hand-made requests through access_guard and compares the status of its refusal, where 200
 * stands for a request that may pass. Each test builds a state of its own, so settings made in one
 * don't reach the next. The first tests set no password and look at the host, the origin and what
 * the browser says of the site. The later ones set a password and look at cookies, Basic
 * credentials, the count of wrong guesses and the way to the login page.
 */
#include "server/auth.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "server/state.h"

namespace corvid::server {
namespace {

// The guard takes the request by reference and not as const, so a local one is built for each
// call. No route runs here: 200 only means that the optional was empty.
int status(AppState& state, std::string path, http::Headers headers, std::string sender = "") {
  http::Request request{
      .method = "GET", .path = std::move(path), .headers = std::move(headers), .sender = std::move(sender)};
  const auto refusal = access_guard(state, request);
  return refusal ? refusal->status : 200;
}

TEST(AccessGuard, KnowsItsOwnHosts) {
  AppState state;
  // "myhost" stands without a port and so matches with any, while "other:99" matches port 99
  // alone: "other:98" gets 403.
  state.allowed_hosts.insert(state.allowed_hosts.end(), {"myhost", "other:99"});
  const std::pair<const char*, int> cases[] = {
      {"localhost:30151", 200},
      {"127.0.0.1:30151", 200},
      {"[::1]:30151", 200},
      {"LOCALHOST", 200},
      {"192.168.1.20", 200},
      {"10.0.0.7:30151", 200},
      {"172.16.0.1", 200},
      {"MyHost:1", 200},
      {"other:99", 200},
      {"other:98", 403},
      {"example.test", 403},
      {"10.example.test", 403},
      {"192.168.1.evil.test", 403},
      {"8.8.8.8", 403},
      {"", 403},
      {"localhost.evil.test", 403},
  };
  for (const auto& [host, expected] : cases)
    EXPECT_EQ(status(state, "/", {{"Host", host}}), expected) << host;
  // A request without any Host passes, unlike the one with an empty Host above.
  EXPECT_EQ(status(state, "/", {}), 200);
}

TEST(AccessGuard, RefusesPagesOfOtherSites) {
  AppState state;
  const std::string host = "localhost:30151";
  const std::pair<const char*, int> cases[] = {
      {"http://localhost:30151", 200},
      {"https://LocalHost:30151", 200},
      {"http://127.0.0.1:30151", 403},
      {"http://localhost", 403},
      {"http://localhost:3015", 403},
      {"http://evil.test", 403},
      {"HTTP://localhost:30151", 403},
      {"null", 403},
      {"", 403},
  };
  for (const auto& [origin, expected] : cases)
    EXPECT_EQ(status(state, "/api/stream", {{"Host", host}, {"Origin", origin}}), expected) << origin;
  // Without a Host there is nothing to compare the origin with, so even localhost is refused.
  EXPECT_EQ(status(state, "/", {{"Origin", "http://localhost"}}), 403);
}

// Requests for images carry no origin.
TEST(AccessGuard, AllowsOtherSitesOnlyToLinkToPages) {
  AppState state;
  struct Case {
    const char *path, *site, *mode, *destination;
    int status;
  };
  // From another site only a navigation that doesn't end in a frame passes, and under /api/ not
  // even that, save for the OAuth callback, to which another site sends the browser back. The mode
  // decides where the destination is "empty": navigate gets 200, cors 403.
  const Case cases[] = {
      {"/api/health", "cross-site", "no-cors", "image", 403},
      {"/api/health", "cross-site", "navigate", "document", 403},
      {"/assets/x.js", "cross-site", "no-cors", "script", 403},
      {"/sessions/a", "cross-site", "navigate", "iframe", 403},
      {"/sessions/a", "cross-site", "navigate", "document", 200},
      {"/sessions/a", "cross-site", "navigate", "empty", 200},
      {"/sessions/a", "cross-site", "cors", "empty", 403},
      {"/api/mcp/oauth/callback", "cross-site", "navigate", "document", 200},
      {"/api/health", "same-origin", "cors", "empty", 200},
      {"/api/health", "none", "navigate", "document", 200},
  };
  for (const Case& test : cases)
    EXPECT_EQ(status(state, test.path,
                     {{"Sec-Fetch-Site", test.site},
                      {"Sec-Fetch-Mode", test.mode},
                      {"Sec-Fetch-Dest", test.destination}}),
              test.status)
        << test.path << " " << test.site << " " << test.mode;
}

TEST(AccessGuard, AsksStrangersForThePassword) {
  AppState state;
  // The colon inside the password shows that only the first colon of "nimbo:pass:word" parts the
  // name from the password.
  state.password = "pass:word";
  state.instance_id = "2f1c9a0e-6d5b-4c3a-9f7e-1b2c3d4e5f60";
  const auto basic = [](std::string_view credentials) {
    return http::Headers{{"Authorization", "Basic " + base64_encode(credentials)}};
  };
  const auto cookie = [](std::string text) { return http::Headers{{"Cookie", std::move(text)}}; };
  // A wrong cookie before the right one of the same name does no harm. A blank before the equals
  // sign makes it another name, and an empty value is no login.
  const std::pair<http::Headers, int> cases[] = {
      {{}, 401},
      {basic("nimbo:pass:word"), 200},
      {basic("nimbo:pass"), 401},
      {basic("admin:pass:word"), 401},
      {basic("nimbo"), 401},
      {{{"Authorization", "Basic !"}}, 401},
      {cookie("a=b; corvid-auth=wrong; corvid-auth=" + state.instance_id), 200},
      {cookie("corvid-auth =" + state.instance_id), 401},
      {cookie("corvid-auth="), 401},
  };
  // The index names the failing row, as a set of headers has no short text to print.
  for (size_t i = 0; i < std::size(cases); ++i)
    EXPECT_EQ(status(state, "/api/health", cases[i].first), cases[i].second) << i;

  // The slash belongs to the public prefix: "/icons/" is open, "/icons" is not. "/login" must
  // match as a whole, so "/login/" is not open either.
  for (const char* path : {"/login", "/assets/x.js", "/icons/", "/api/web-auth", "/api/desktop/alive"})
    EXPECT_EQ(status(state, path, {}), 200) << path;
  // Outside /api/ a stranger is sent on with 302, where the calls above get 401.
  for (const char* path : {"/icons", "/login/", "/index.html"})
    EXPECT_EQ(status(state, path, {}), 302) << path;
}

TEST(AccessGuard, HoldsBackWhoeverGuessesInHeaders) {
  AppState state;
  state.password = "secret";
  const auto ask = [&](std::string_view credentials, const char* sender) {
    return status(state, "/api/health", {{"Authorization", "Basic " + base64_encode(credentials)}}, sender);
  };
  for (int i = 0; i < 19; ++i) EXPECT_EQ(ask("nimbo:guess", "10.0.0.1"), 401);
  EXPECT_EQ(ask("nimbo:secret", "10.0.0.1"), 200);
  for (int i = 0; i < 20; ++i) EXPECT_EQ(ask("nimbo:guess", "10.0.0.1"), 401);
  EXPECT_EQ(ask("nimbo:secret", "10.0.0.1"), 401);
  EXPECT_EQ(ask("nimbo:secret", "10.0.0.2"), 200);
  EXPECT_EQ(status(state, "/api/health", {{"Cookie", "corvid-auth=" + state.instance_id}}, "10.0.0.1"), 200);
}

TEST(AccessGuard, LeadsToTheLoginPageAndBack) {
  AppState state;
  state.password = "secret";
  // The query has to travel inside `next`, so its "?" and "=" are escaped: "?x=1" becomes
  // "%3Fx%3D1". Unescaped, it would read as part of the login page's own query.
  http::Request request{.path = "/sessions/abc", .query = "x=1"};
  const auto refusal = access_guard(state, request);
  ASSERT_TRUE(refusal);
  EXPECT_EQ(refusal->headers.get("Location"), "/login?next=/sessions/abc%3Fx%3D1");
}

}  // namespace
}  // namespace corvid::server
