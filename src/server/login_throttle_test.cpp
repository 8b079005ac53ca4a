#include "server/login_throttle.h"

#include <gtest/gtest.h>

namespace corvid::server {
namespace {

using namespace std::chrono_literals;
using enum LoginAttempt::Outcome;

TEST(LoginThrottle, HoldsBackLongerAfterEachFailure) {
  LoginThrottle throttle;
  std::chrono::steady_clock::time_point now{1h};
  const auto attempt = [&](std::string_view given) {
    return throttle.attempt("10.0.0.1", given, "secret", now);
  };

  for (const auto wait : {2s, 4s, 8s, 16s, 32s, 32s}) {
    const LoginAttempt failed = attempt("Secret");
    EXPECT_EQ(failed.outcome, wrong);
    EXPECT_EQ(failed.wait, wait);
    now += wait - 1ms;
    const LoginAttempt early = attempt("secret");
    EXPECT_EQ(early.outcome, held_back);
    EXPECT_EQ(early.wait, 1s);
    EXPECT_EQ(throttle.attempt("10.0.0.2", "secret", "secret", now).outcome, accepted);
    now += 1ms;
  }
  EXPECT_EQ(attempt("secret").outcome, accepted);
  EXPECT_EQ(attempt("").wait, 2s);
}

}  // namespace
}  // namespace corvid::server
