// The proxy for requests to model services, as set by the user.
#pragma once

#include "core/settings/paths.h"
#include "core/settings/settings.h"

namespace corvid {

struct ProxySources {
  std::string http, https;  // a variable's name, "settings" or "direct"
  static const FieldList fields;
};

struct ProxyStatus {
  bool enabled = false;
  std::optional<std::string> display_address;  // without user name, password and path
  ProxySources sources;
  static const FieldList fields;
};

ProxyStatus proxy_status(const AgentPaths& paths);

/// Puts the stored proxy into force. At the start.
void apply_http_proxy_setting(const AgentPaths& paths);

/// Stores a proxy, or removes it, and puts it into force for every request that starts afterwards.
/// An error leaves file and proxy as they were.
Result<ProxyStatus> set_http_proxy(const AgentPaths& paths, const std::optional<std::string>& address);

}  // namespace corvid
