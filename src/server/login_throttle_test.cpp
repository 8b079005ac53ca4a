#include "server/login_throttle.h"

#include <gtest/gtest.h>

namespace corvid::server {
namespace {

using namespace std::chrono_literals;
using enum LoginAttempt::Outcome;

TEST(LoginThrottle, HoldsBackLongerAfterEachFailure) {
  LoginThrottle throttle;
  std::chrono::steady_clock::time_point now{1h};
  const auto attempt = [&](std::string_view given, const char* sender = "10.0.0.1") {
    return throttle.attempt({.sender = sender}, given, "secret", now);
  };

  for (const auto wait : {2s, 4s, 8s, 16s, 32s, 32s}) {
    const LoginAttempt failed = attempt("Secret");
    EXPECT_EQ(failed.outcome, wrong);
    EXPECT_EQ(failed.wait, wait);
    now += wait - 1ms;
    const LoginAttempt early = attempt("secret");
    EXPECT_EQ(early.outcome, held_back);
    EXPECT_EQ(early.wait, 1s);
    EXPECT_EQ(attempt("secret", "10.0.0.2").outcome, accepted);
    now += 1ms;
  }
  EXPECT_EQ(attempt("secret").outcome, accepted);
  EXPECT_EQ(attempt("").wait, 2s);
}

TEST(LoginThrottle, TellsApartWhomAProxyOnThisMachineSpeaksFor) {
  LoginThrottle throttle;
  std::chrono::steady_clock::time_point now{1h};
  const auto attempt = [&](std::string_view given, const char* named, const char* proxy = "127.0.0.1") {
    const http::Headers headers{{"X-Forwarded-For", "10.0.0.9"}, {"X-Forwarded-For", named}};
    return throttle.attempt({.headers = headers, .sender = proxy}, given, "secret", now).outcome;
  };
  EXPECT_EQ(attempt("guess", "10.0.0.2, 2001:db8::1"), wrong);
  EXPECT_EQ(attempt("secret", "2001:db8::2"), held_back);
  for (const char* other : {"10.0.0.2", "10.0.0.9", "2001:db8:0:1::1", "unknown"})
    EXPECT_EQ(attempt("secret", other), accepted) << other;

  // Whoever isn't here may say anything.
  EXPECT_EQ(attempt("guess", "10.0.0.3", "10.0.0.1"), wrong);
  EXPECT_EQ(attempt("secret", "10.0.0.4", "10.0.0.1"), held_back);

  for (int i = 1; i < 100; ++i) EXPECT_EQ(attempt("guess", fmt::format("10.0.1.{}", i).c_str()), wrong);
  EXPECT_EQ(attempt("secret", "10.0.0.2"), held_back);
  now += 10s;
  EXPECT_EQ(attempt("secret", "10.0.0.2"), accepted);
}

}  // namespace
}  // namespace corvid::server
