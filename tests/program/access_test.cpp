// Strangers and pages of other sites, as they meet the real program.
#include <gmock/gmock.h>

#include "base/text.h"
#include "os/file.h"
#include "support/program.h"
#include "support/stream_client.h"

namespace corvid::test {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

TEST(Access, IsCheckedBeforeEverything) {
  const Program program({.environment = {{"NIMBO_WEB_PASSWORD", "secret"}}});
  const http::Headers::Item login{"Authorization", "Basic " + base64_encode("nimbo:secret")};
  const http::Headers::Item foreign{"Origin", "http://elsewhere.test"};
  // A complete handshake, so that the 401 can only be for want of a login.
  const http::Headers upgrade{{"Connection", "Upgrade"},
                              {"Upgrade", "websocket"},
                              {"Sec-WebSocket-Version", "13"},
                              {"Sec-WebSocket-Key", "dGhlIHNhbXBsZSBub25jZQ=="}};
  // A foreign origin gets a 403 even with the right password, and also at "/login", which is open
  // otherwise. A stranger gets a 401 for "/api/nope", not a 404 that would tell which paths exist;
  // for a page he is sent elsewhere with a 302.
  const struct {
    const char* path;
    http::Headers headers;
    int status;
  } cases[] = {
      {"/api/health", {}, 401},
      {"/api/health", {login}, 200},
      {"/api/health", {login, foreign}, 403},
      {"/api/agent/debug", {}, 401},
      {"/api/nope", {}, 401},
      {"/api/stream", upgrade, 401},
      {"/sessions/1", {foreign}, 403},
      {"/sessions/1", {}, 302},
      {"/sessions/1", {login}, 200},
      {"/login", {}, 200},
      {"/login", {foreign}, 403},
      {"/manifest.webmanifest", {}, 200},
  };
  for (const auto& row : cases) {
    const Answer answer = program.ask({.url = row.path, .headers = row.headers});
    EXPECT_EQ(answer.status, row.status) << row.path << ' ' << answer.body;
  }
}

// All that an agent runs may read it there.
TEST(Access, ThePasswordDoesntStayInTheEnvironment) {
  const Program program({.environment = {{"NIMBO_WEB_PASSWORD", "secret"}, {"BESIDE", "it"}}});
  // Both processes are looked at. Linux shows there the memory in which a process got its
  // environment, so forgetting the variable isn't enough: its text has to be gone. BESIDE proves
  // that the file was read and the rest was kept.
  for (const int id : {program.id(), program.front_id()}) {
    const auto environment = read_file(fmt::format("/proc/{}/environ", id));
    EXPECT_THAT(environment.value_or(""), AllOf(HasSubstr("BESIDE=it"), Not(HasSubstr("secret"))));
  }
}

TEST(Access, OpenToOthersWithoutAPasswordItSaysSo) {
  Program program({.arguments = {"--hostname", "0.0.0.0"}});
  // Without a password everybody counts as logged in; "exposed" is what tells the page that others
  // can reach it.
  EXPECT_EQ(program.ask({.url = "/api/web-auth", .headers = {{"Host", "localhost"}}}).body,
            R"({"enabled":false,"authenticated":true,"exposed":true})");
  program.end();
  EXPECT_THAT(program.output(), HasSubstr("NIMBO_WEB_PASSWORD sets one"));
}

TEST(Access, IsGainedByPasswordAndLostByLogout) {
  const Program program({.environment = {{"NIMBO_WEB_PASSWORD", "secret"}}});
  const auto log_in = [&](const char* password) {
    return program.post("/api/web-auth", {{"password", password}});
  };
  // What a browser would send after that answer.
  const auto cookie_of = [&](const Answer& answer) {
    // Only name and value go back to the server; the attributes after the first semicolon are for
    // the browser.
    const std::string* cookie = answer.headers.find("Set-Cookie");
    if (!cookie) throw std::runtime_error("no cookie: " + answer.body);
    return cookie->substr(0, cookie->find(';'));
  };
  const auto with_cookie = [&](const Answer& answer, const char* path, const char* method = "GET") {
    return program.ask({.method = method, .url = path, .headers = {{"Cookie", cookie_of(answer)}}});
  };

  const Answer login = log_in("secret");
  EXPECT_EQ(login.status, 200) << login.body;
  EXPECT_EQ(with_cookie(login, "/api/health").status, 200);
  EXPECT_EQ(with_cookie(login, "/api/web-auth").body, R"({"enabled":true,"authenticated":true})");

  StreamClient stream(program, "", cookie_of(login));
  stream.next("ready");
  // It has no cookie, so it is answered but logs nobody out: the pong shows that the stream still
  // lives.
  EXPECT_EQ(program.ask({.method = "DELETE", .url = "/api/web-auth"}).status, 200);  // a stranger's
  stream.send({{"op", "ping"}});
  stream.next("pong");
  const Answer logout = with_cookie(login, "/api/web-auth", "DELETE");
  // Null stands for the end of the stream, which the logout closes.
  EXPECT_EQ(stream.next(), Json(nullptr));
  EXPECT_EQ(with_cookie(login, "/api/health").status, 200);  // of a page that is still logged in
  EXPECT_EQ(*logout.headers.find("Set-Cookie"), "corvid-auth=; Path=/; HttpOnly; SameSite=Strict; Max-Age=0");
  EXPECT_EQ(with_cookie(logout, "/api/health").status, 401);

  // On a slow machine the wait may be over before the second login: then once more.
  Answer next;
  // A wrong password starts a wait of two seconds, in which even the right one gets a 429. If the
  // right one came too late for that and was let in, the next round begins with a wrong one again.
  for (int round = 0; round < 5 && next.status != 429; ++round) {
    const Answer wrong = log_in("Secret");
    EXPECT_EQ(wrong.status, 401);
    EXPECT_EQ(wrong.body, R"({"error":"Invalid password","retryAfterMs":2000})");
    EXPECT_FALSE(wrong.headers.find("Set-Cookie"));
    next = log_in("secret");
  }
  EXPECT_EQ(next.status, 429) << next.body;
  EXPECT_TRUE(next.headers.find("Retry-After"));
}

}  // namespace
}  // namespace corvid::test
