// Slows down whoever guesses the web password: each failure holds back all logins for a longer time.
#pragma once

#include <chrono>
#include <string_view>

namespace corvid::server {

struct LoginAttempt {
  enum class Outcome : uint8_t { accepted, wrong, held_back } outcome;
  std::chrono::seconds wait{0};  // until the next attempt may succeed
};

/// One for the whole server.
class LoginThrottle {
 public:
  /// While logins are held back, even the right password is refused, unread.
  LoginAttempt attempt(std::string_view given, std::string_view password,
                       std::chrono::steady_clock::time_point now);

 private:
  int failures_ = 0;  // since the last success; more than the longest wait needs aren't counted
  std::chrono::steady_clock::time_point blocked_until_;
};

}  // namespace corvid::server
