#include "core/settings/proxy.h"

#include <mutex>

#include "http/proxy.h"
#include "http/url.h"

namespace corvid {

constexpr Field proxy_sources_fields[]{field<&ProxySources::http>("http"),
                                       field<&ProxySources::https>("https")};
constexpr FieldList ProxySources::fields = proxy_sources_fields;

constexpr Field proxy_status_fields[]{
    field<&ProxyStatus::enabled>("enabled"),
    field<&ProxyStatus::display_address>("displayAddress"),
    field<&ProxyStatus::sources>("sources"),
};
constexpr FieldList ProxyStatus::fields = proxy_status_fields;

namespace {

std::optional<std::string> display_address(const std::string& proxy) {
  auto url = http::parse_url(proxy);
  if (!url) return std::nullopt;
  if (url->port == (url->scheme == "http" ? "80" : url->scheme == "https" ? "443" : "")) url->port.clear();
  return url->scheme + "://" + url->address();
}

std::string proxy_source(std::string_view scheme, bool enabled) {
  if (const char* variable = http::env_proxy_variable(scheme)) return variable;
  return enabled && !http::has_env_proxy() ? "settings" : "direct";
}

}  // namespace

ProxyStatus proxy_status(const AgentPaths& paths) {
  const auto proxy = load_settings(paths).http_proxy;
  return {
      .enabled = proxy.has_value(),
      .display_address = proxy ? display_address(*proxy) : std::nullopt,
      .sources = {.http = proxy_source("http", proxy.has_value()),
                  .https = proxy_source("https", proxy.has_value())},
  };
}

void apply_http_proxy_setting(const AgentPaths& paths) {
  http::set_process_http_proxy(load_settings(paths).http_proxy);
}

Result<ProxyStatus> set_http_proxy(const AgentPaths& paths, const std::optional<std::string>& address) {
  const auto proxy = address ? http::parse_proxy_url(*address) : std::nullopt;
  if (address && !proxy) return fail(ErrorKind::invalid, "Invalid proxy URL");

  static std::mutex order;  // of two changes, the later one must win in the file and in force
  const std::lock_guard lock(order);
  TRY(change_global_settings(paths, [&](JsonObject& settings) -> Result<> {
    if (proxy)
      settings["httpProxy"] = *proxy;
    else
      settings.erase("httpProxy");
    return {};
  }));
  http::set_process_http_proxy(proxy);
  return proxy_status(paths);
}

}  // namespace corvid
