#include "http/proxy.h"

#include <cstdlib>

#include "base/guarded.h"
#include "base/text.h"
#include "base/version.h"
#include "http/url.h"

namespace corvid::http {
namespace {

Guarded<std::optional<std::string>>& process_proxy() {
  static auto* proxy = new Guarded<std::optional<std::string>>;  // requests may end after main
  return *proxy;
}

/// The first of these variables that holds something, else one that is set all the same. Reading them is safe
/// in any thread: the environment never changes once there are several.
const char* find_variable(std::initializer_list<const char*> names) {
  const char* empty = nullptr;
  for (const char* name : names) {
    const char* value = std::getenv(name);
    if (value && *value) return name;
    if (value && !empty) empty = name;
  }
  return empty;
}

std::string value_of(const char* variable) {
  return variable ? std::getenv(variable) : "";
}

/// One on another machine can't reach this one, and would only learn the keys. One on this machine may want
/// to see everything.
std::string configured_proxy(const Url& url) {
  std::string address = get_process_http_proxy().value_or("");
  const auto proxy = parse_url(address);
  if (is_loopback(url) && !(proxy && is_loopback(*proxy))) address.clear();
  return address;
}

constexpr std::string_view architecture =
#if defined(__x86_64__)
    "x86_64";
#elif defined(__aarch64__)
    "aarch64";
#else
    "unknown";
#endif

}  // namespace

std::optional<std::string> parse_proxy_url(std::string_view text) {
  text = trim(text);
  const auto url = parse_url(text);
  if (!url) return std::nullopt;
  if (url->scheme == "socks" && text.starts_with("socks:"))
    return parse_proxy_url("socks5:" + std::string(text.substr(6)));
  const bool is_http = url->scheme == "http" || url->scheme == "https";
  if (is_http && (url->path != "/" || text.find_first_of("?#") != std::string_view::npos))
    return std::nullopt;
  if (!is_http && url->scheme != "socks5" && url->scheme != "socks5h") return std::nullopt;
  return std::string(text);
}

std::optional<std::string> get_process_http_proxy() {
  return process_proxy().with([](const auto& proxy) { return proxy; });
}

void set_process_http_proxy(std::optional<std::string> proxy) {
  process_proxy().with([&](auto& current) { current = std::move(proxy); });
}

bool has_env_proxy() {
  static constexpr std::array names{"http_proxy",  "HTTP_PROXY", "https_proxy",
                                    "HTTPS_PROXY", "all_proxy",  "ALL_PROXY"};
  return std::ranges::any_of(names, [](const char* name) { return std::getenv(name) != nullptr; });
}

const char* env_proxy_variable(std::string_view scheme) {
  if (scheme == "https") return find_variable({"https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"});
  return find_variable({"http_proxy", "HTTP_PROXY", "all_proxy", "ALL_PROXY"});
}

ProxyChoice choose_proxy(const Url& url) {
  ProxyChoice choice{.exceptions = value_of(find_variable({"no_proxy", "NO_PROXY"}))};
  if (!has_env_proxy())
    choice.address = configured_proxy(url);
  else if (is_loopback(url))
    return {};
  else
    choice.address = value_of(env_proxy_variable(url.scheme));
  return choice;
}

bool ensure_user_agent_header(Headers& headers) {
  if (headers.has("user-agent")) return false;
  headers.add("user-agent", fmt::format("rnimbo/{} (linux; {})", version, architecture));
  return true;
}

}  // namespace corvid::http
