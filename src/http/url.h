// URLs, taken apart by the same parser that the client connects by.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace corvid::http {

/// The parts of an absolute URL, percent-encoded.
struct Url {
  std::string text;    // the whole, normalised: "http://host/" for "HTTP://host"
  std::string scheme;  // in lower case
  std::string user;
  std::string password;
  std::string host;  // in lower case; an IPv6 address keeps its brackets
  std::string port;  // empty when none is named
  std::string path;  // "/" at least
  std::string query;
  std::string fragment;

  /// "https://host", and its port unless that is the scheme's own.
  std::string origin() const;
  /// "host" or "host:port", fit for messages and logs: never with user name or password.
  std::string address() const { return port.empty() ? host : host + ":" + port; }
};

/// Any scheme, but always with a host. Nothing when the text is no such URL.
std::optional<Url> parse_url(std::string_view text);
/// What a reference means in a document at `base`, such as the place that a redirect names.
std::optional<Url> resolve_url(std::string_view base, std::string_view reference);

/// Whether it leads to this machine itself.
bool is_loopback(const Url& url);
/// The same, in whatever way it is written: "[::ffff:127.0.0.1]" and "0.0.0.0" lead here as well.
bool leads_here(const Url& url);

}  // namespace corvid::http
