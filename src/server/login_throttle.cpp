#include "server/login_throttle.h"

#include "base/text.h"
#include "os/ip_address.h"

namespace corvid::server {
namespace {

using std::chrono::seconds;

constexpr int doublings = 4;

constexpr auto memory_time = std::chrono::hours(1);  // after the last wait
/// Beyond that many, new ones share their waits: who has so many addresses would fill the memory.
constexpr size_t most_senders = 10'000;

/// Of proxies on this machine, all together.
constexpr int free_proxied_failures = 100;
constexpr seconds proxied_failure_memory{10};  // each; they are forgotten one after another

/// Whom a proxy on this machine speaks for. Empty when there is none, or it doesn't say.
std::string proxied_sender(const http::Request& request) {
  std::string_view named;
  for (const auto& [name, value] : request.headers)
    if (equals_ignoring_ascii_case(name, "X-Forwarded-For")) named = value;
  if (named.empty()) return "";
  const std::string& proxy = request.sender;
  const bool is_here =
      proxy.starts_with("127.") || proxy == "::" || std::ranges::count(own_ipv4_addresses(), proxy) > 0;
  return is_here ? sender_part(std::string(trim(named.substr(named.rfind(',') + 1)))) : "";
}

}  // namespace

LoginAttempt LoginThrottle::attempt(const http::Request& request, std::string_view given,
                                    std::string_view password, std::chrono::steady_clock::time_point now) {
  using enum LoginAttempt::Outcome;
  const std::string proxied = proxied_sender(request);
  std::string sender = proxied.empty() ? request.sender : proxied;
  if (!senders_.contains(sender)) {
    std::erase_if(senders_,
                  [&](const auto& entry) { return entry.second.blocked_until + memory_time < now; });
    if (senders_.size() >= most_senders) sender = "";
  }
  const auto known = senders_.find(sender);
  auto blocked_until = known == senders_.end() ? now : known->second.blocked_until;
  if (!proxied.empty())
    blocked_until =
        std::max(blocked_until, all_forgotten_ - (free_proxied_failures - 1) * proxied_failure_memory);
  if (now < blocked_until)
    return {held_back, std::max(std::chrono::floor<seconds>(blocked_until - now), seconds(1)), sender};
  if (equals_in_constant_time(given, password)) {
    if (known != senders_.end()) senders_.erase(known);
    return {accepted, seconds(0), sender};
  }
  if (!proxied.empty()) all_forgotten_ = std::max(all_forgotten_, now) + proxied_failure_memory;
  Sender& failed = known != senders_.end() ? known->second : senders_[sender];
  failed.failures = std::min(failed.failures + 1, free_failures_ + 1 + doublings);
  const int costly = failed.failures - free_failures_;
  const seconds wait = costly > 0 ? shortest_login_wait * (1 << (costly - 1)) : seconds(0);
  failed.blocked_until = now + wait;
  return {wrong, wait, sender};
}

}  // namespace corvid::server
