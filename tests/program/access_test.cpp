// Strangers and pages of other sites, as they meet the real program.
#include <gmock/gmock.h>

#include "base/text.h"
#include "support/program.h"

namespace corvid::test {
namespace {

TEST(Access, IsCheckedBeforeEverything) {
  const Program program({.environment = {{"NIMBO_WEB_PASSWORD", "secret"}}});
  const http::Headers::Item login{"Authorization", "Basic " + base64_encode("nimbo:secret")};
  const http::Headers::Item foreign{"Origin", "http://elsewhere.test"};
  const http::Headers upgrade{{"Connection", "Upgrade"},
                              {"Upgrade", "websocket"},
                              {"Sec-WebSocket-Version", "13"},
                              {"Sec-WebSocket-Key", "dGhlIHNhbXBsZSBub25jZQ=="}};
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

}  // namespace
}  // namespace corvid::test
