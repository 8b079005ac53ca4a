// Slows down whoever guesses the web password: each failure holds back its sender for a longer time.
#pragma once

#include <chrono>
#include <map>
#include <string>
#include <string_view>

#include "http/message.h"

namespace corvid::server {

struct LoginAttempt {
  enum class Outcome : uint8_t { accepted, wrong, held_back } outcome;
  std::chrono::seconds wait{0};  // until the next attempt may succeed
  std::string sender = {};       // whose it was
};

/// What the first failure costs that isn't free.
inline constexpr std::chrono::seconds shortest_login_wait{2};

class LoginThrottle {
 public:
  /// That many failures in a row cost nothing.
  explicit LoginThrottle(int free_failures = 0) : free_failures_(free_failures) {}

  /// While a sender is held back, even its right password is refused, unread. Where a proxy on this machine
  /// names one in X-Forwarded-For, that one counts. Others on this machine could make names up, so all whom
  /// it speaks for are held back together when they guess too often.
  LoginAttempt attempt(const http::Request& request, std::string_view given, std::string_view password,
                       std::chrono::steady_clock::time_point now);

 private:
  struct Sender {
    int failures = 0;  // since the last success; more than the longest wait needs aren't counted
    std::chrono::steady_clock::time_point blocked_until;
  };

  const int free_failures_;
  std::map<std::string, Sender, std::less<>> senders_;
  std::chrono::steady_clock::time_point all_forgotten_;  // of what this machine's proxies have let guess
};

}  // namespace corvid::server
