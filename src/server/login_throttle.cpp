#include "server/login_throttle.h"

#include "base/text.h"

namespace corvid::server {

using std::chrono::seconds;

LoginAttempt LoginThrottle::attempt(std::string_view given, std::string_view password,
                                    std::chrono::steady_clock::time_point now) {
  using enum LoginAttempt::Outcome;
  if (now < blocked_until_)
    return {held_back, std::max(std::chrono::floor<seconds>(blocked_until_ - now), seconds(1))};
  if (equals_in_constant_time(given, password)) {
    *this = {};
    return {accepted};
  }
  failures_ = std::min(failures_ + 1, 5);
  const seconds wait(1 << failures_);
  blocked_until_ = now + wait;
  return {wrong, wait};
}

}  // namespace corvid::server
