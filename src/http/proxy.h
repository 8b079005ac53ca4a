// Which proxy outgoing requests take, and the user agent that they name.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "http/message.h"
#include "http/url.h"

namespace corvid::http {

/// The proxy address to use for a configured text: trimmed, and "socks:" written as "socks5:".
/// Nothing when it is no http, https, socks5 or socks5h address.
std::optional<std::string> parse_proxy_url(std::string_view text);

/// The configured proxy of the whole process; each request asks for it when it starts. The text
/// may hold a password: show only its Url::address().
std::optional<std::string> get_process_http_proxy();
void set_process_http_proxy(std::optional<std::string> proxy);

/// Whether an environment variable such as `https_proxy` is set; the configured proxy then rests.
bool has_env_proxy();
/// The variable that says which proxy requests of this scheme take, or that they take none; null without one.
const char* env_proxy_variable(std::string_view scheme);

/// The proxy for a request to that URL that starts now; empty: none. This machine itself is reached without
/// one, unless the configured proxy runs here, too.
struct ProxyChoice {
  std::string address;
  std::string exceptions;  // hosts reached without it, as `no_proxy` lists them
};
ProxyChoice choose_proxy(const Url& url);

/// Adds "user-agent" unless a header of that name is there. True when it was added.
bool ensure_user_agent_header(Headers& headers);

}  // namespace corvid::http
