#include "http/client.h"

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <netdb.h>

#include <thread>

#include "base/task.h"
#include "http/proxy.h"
#include "support/model_server.h"

namespace {

/// Name look-ups of "slow.test" wait here until the test program ends.
corvid::CancelToken& slow_look_ups() {
  static auto* token = new corvid::CancelToken;
  return *token;
}

}  // namespace

// Takes the place of the C library's function, for libcurl as well: no test asks a real name server.
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints, addrinfo** result) {
  using Function = decltype(&getaddrinfo);
  static const auto real = reinterpret_cast<Function>(dlsym(RTLD_NEXT, "getaddrinfo"));
  const std::string_view host = name ? name : "";
  if (host == "slow.test") slow_look_ups().sleep_for(std::chrono::hours(1));
  return host.ends_with(".test") ? EAI_NONAME : real(name, service, hints, result);
}

namespace corvid::http {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

const CancelToken& never = CancelToken::none();

std::string error_of(const auto& result) {
  return result ? "no error" : result.error().message;
}

TEST(Client, StreamsWhileTheServerStillSpeaks) {
  test::Gate gate;
  test::ModelServer server({.status = 201, .headers = {{"X-Reply", "a b"}}, .steps = {"one", gate, "two"}});
  const auto body = std::make_shared<const std::string>(3'000'000, 'x');
  auto response = send({.method = "POST",
                        .url = server.url("/v1?a=b"),
                        .headers = {{"X-Second", ""}, {"Accept", "text/plain"}, {"X-Second", "2"}},
                        .body = body},
                       never);
  ASSERT_TRUE(response) << error_of(response);
  EXPECT_EQ(response->status(), 201);
  EXPECT_EQ(response->headers().get("x-reply"), "a b");
  EXPECT_EQ(response->read(), "one");
  gate.open();
  EXPECT_EQ(response->read_all(100), "two");

  const auto request = server.request(0);
  EXPECT_EQ(request->method + " " + request->target, "POST /v1?a=b");
  EXPECT_EQ(request->body, *body);
  const std::string address = server.url("").substr(7);
  EXPECT_THAT(request->header_lines, ElementsAre("Host: " + address, "X-Second:", "Accept: text/plain",
                                                 "X-Second: 2", "Content-Length: 3000000"));
}

TEST(Client, RefusesHeadersThatWouldBreakTheRequestAndKeepsTheirValuesSecret) {
  const auto response = send({.url = "http://127.0.0.1/", .headers = {{"X-Key", "secret\r\nX: y"}}}, never);
  ASSERT_FALSE(response);
  EXPECT_EQ(response.error().kind, ErrorKind::invalid);
  EXPECT_THAT(response.error().message, AllOf(HasSubstr("X-Key"), Not(HasSubstr("secret"))));
}

}  // namespace
}  // namespace corvid::http
