#include "server/login_throttle.h"

#include "base/text.h"

namespace corvid::server {
namespace {

using std::chrono::seconds;

constexpr int doublings = 4;

constexpr auto memory_time = std::chrono::hours(1);  // after the last wait
/// Beyond that many, new ones share their waits: who has so many addresses would fill the memory.
constexpr size_t most_senders = 10'000;

}  // namespace

LoginAttempt LoginThrottle::attempt(std::string_view sender, std::string_view given,
                                    std::string_view password, std::chrono::steady_clock::time_point now) {
  using enum LoginAttempt::Outcome;
  if (!senders_.contains(sender)) {
    std::erase_if(senders_,
                  [&](const auto& entry) { return entry.second.blocked_until + memory_time < now; });
    if (senders_.size() >= most_senders) sender = "";
  }
  const auto known = senders_.find(sender);
  if (known != senders_.end() && now < known->second.blocked_until)
    return {held_back, std::max(std::chrono::floor<seconds>(known->second.blocked_until - now), seconds(1))};
  if (equals_in_constant_time(given, password)) {
    if (known != senders_.end()) senders_.erase(known);
    return {accepted};
  }
  Sender& failed = known != senders_.end() ? known->second : senders_[std::string(sender)];
  failed.failures = std::min(failed.failures + 1, free_failures_ + 1 + doublings);
  const int costly = failed.failures - free_failures_;
  const seconds wait = costly > 0 ? shortest_login_wait * (1 << (costly - 1)) : seconds(0);
  failed.blocked_until = now + wait;
  return {wrong, wait};
}

}  // namespace corvid::server
