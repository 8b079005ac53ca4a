/*
 * Loads text into a libcurl URL handle and copies the parts out into a Url that owns its strings.
 * Parsing and resolving share that path; resolving sets a second text on the same handle, which
 * libcurl reads relative to the first. The checks at the end look only at the host of a finished
 * Url, and count on its lower case.
 */
#include "http/url.h"

#include <curl/curl.h>

#include "base/text.h"
#include "os/ip_address.h"

namespace corvid::http {
namespace {

// A part that libcurl reports as missing comes back as "", the same as an empty one. The text
// belongs to libcurl's allocator, so it is copied and then released with curl_free.
std::string part(CURLU* url, CURLUPart which) {
  char* text = nullptr;
  if (curl_url_get(url, which, &text, 0) != CURLUE_OK) return "";
  std::string result(text);
  curl_free(text);
  return result;
}

using Handle = std::unique_ptr<CURLU, decltype(&curl_url_cleanup)>;

// A relative text is taken from what the handle holds.
bool set(const Handle& url, std::string_view text) {
  constexpr unsigned options = CURLU_NON_SUPPORT_SCHEME | CURLU_URLENCODE;
  // c_str() would end at a NUL, and only the piece before it would be judged.
  return !text.contains('\0') &&
         curl_url_set(url.get(), CURLUPART_URL, std::string(text).c_str(), options) == CURLUE_OK;
}

// The parser would forgive one slash or three.
bool is_absolute(std::string_view text) {
  const size_t colon = text.find(':');
  const std::string_view rest = colon == std::string_view::npos ? "" : text.substr(colon + 1);
  return rest.starts_with("//") && !rest.starts_with("///");
}

Url take_apart(const Handle& url) {
  return {
      .text = part(url.get(), CURLUPART_URL),
      .scheme = part(url.get(), CURLUPART_SCHEME),
      .user = part(url.get(), CURLUPART_USER),
      .password = part(url.get(), CURLUPART_PASSWORD),
      .host = to_lower(part(url.get(), CURLUPART_HOST)),
      .port = part(url.get(), CURLUPART_PORT),
      .path = part(url.get(), CURLUPART_PATH),
      .query = part(url.get(), CURLUPART_QUERY),
      .fragment = part(url.get(), CURLUPART_FRAGMENT),
  };
}

}  // namespace

std::string Url::origin() const {
  const bool usual =
      port.empty() || (scheme == "http" && port == "80") || (scheme == "https" && port == "443");
  return fmt::format("{}://{}{}{}", scheme, host, usual ? "" : ":", usual ? "" : port);
}

std::optional<Url> parse_url(std::string_view text) {
  const Handle url(curl_url(), curl_url_cleanup);
  if (!is_absolute(text) || !set(url, text)) return std::nullopt;
  return take_apart(url);
}

std::optional<Url> resolve_url(std::string_view base, std::string_view reference) {
  const Handle url(curl_url(), curl_url_cleanup);
  if (!is_absolute(base) || reference.empty() || !set(url, base) || !set(url, reference)) return std::nullopt;
  return take_apart(url);
}

bool is_loopback(const Url& url) {
  // The address check keeps out names such as "127.example.com", which only begin like a loopback
  // address.
  return url.host == "localhost" || url.host.ends_with(".localhost") || url.host == "[::1]" ||
         (url.host.starts_with("127.") && is_ipv4_address(url.host));
}

bool leads_here(const Url& url) {
  Url plain = url;
  if (plain.host.starts_with("[::ffff:")) plain.host = plain.host.substr(8, plain.host.size() - 9);
  if (plain.host.ends_with('.')) plain.host.pop_back();
  return is_loopback(plain) || plain.host == "0.0.0.0" || plain.host == "[::]";
}

}  // namespace corvid::http
