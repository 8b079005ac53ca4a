/*
 * Checks how the probe sorts answers, against a real HTTP server started in the process. The
 * handler replies with what `answer` holds and keeps the Authorization header it saw, so each case
 * sets the reply and then probes.
 */
#include "desktop/health.h"

#include <gmock/gmock.h>

#include "http/server.h"

namespace corvid::desktop {
namespace {

const CancelToken& no_cancel = CancelToken::none();

std::string describe(const HealthOutcome& outcome) {
  if (const auto* healthy = std::get_if<Healthy>(&outcome)) return fmt::format("{} files", healthy->files);
  if (const auto* failed = std::get_if<Failed>(&outcome)) return failed->text;
  return "not ready";
}

TEST(Health, TellsOurServerFromOthers) {
  http::Response answer;
  std::string authorization;
  auto server = http::Server::start({.handle = [&](http::Request& request) {
    authorization = request.headers.get("authorization");
    return http::text_response(answer.status, std::get<std::string>(answer.body));
  }});
  ASSERT_TRUE(server);
  // A copy, since this address is still asked after the server is gone.
  const std::string address = (*server)->address();
  const auto ask = [&](int status, std::string body) {
    answer = http::text_response(status, std::move(body));
    // NotReady is asked again only while the server exists; after the reset below *server is null,
    // so the loop ends with "not ready".
    while (true) {
      const auto outcome = probe_server_health(address, "secret", Language::english, no_cancel);
      // On a busy machine an answer may come too late.
      if (!std::holds_alternative<NotReady>(outcome) || !*server) return describe(outcome);
    }
  };
  EXPECT_EQ(ask(200, R"({"ok":true,"name":"corvid","assets":{"files":3693}})"), "3693 files");
  EXPECT_EQ(authorization, "Basic bmltYm86c2VjcmV0");
  EXPECT_EQ(ask(200, R"({"name":"corvid"})"), "0 files");
  EXPECT_EQ(ask(200, "<html>"), "The port is held by another program (health response is not corvid)");
  EXPECT_EQ(ask(401, ""), "Health endpoint returned a non-200 response: HTTP/1.1 401 Unauthorized");
  // The handler still gives the 401 of the case before, and http_get_local turns any status but
  // 200 into nullopt.
  EXPECT_EQ(http_get_local((*server)->port(), {"/"}, {}, no_cancel), std::nullopt);

  server->reset();
  EXPECT_EQ(ask(200, ""), "not ready");
  EXPECT_EQ(describe(probe_server_health("nonsense", {}, Language::english, no_cancel)),
            "Invalid listen address: nonsense");
}

}  // namespace
}  // namespace corvid::desktop
