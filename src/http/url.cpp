#include "http/url.h"

#include <curl/curl.h>

#include "base/text.h"
#include "os/ip_address.h"

namespace corvid::http {
namespace {

std::string part(CURLU* url, CURLUPart which) {
  char* text = nullptr;
  if (curl_url_get(url, which, &text, 0) != CURLUE_OK) return "";
  std::string result(text);
  curl_free(text);
  return result;
}

}  // namespace

std::optional<Url> parse_url(std::string_view text) {
  // The parser would forgive one slash or three.
  const size_t colon = text.find(':');
  const std::string_view rest = colon == std::string_view::npos ? "" : text.substr(colon + 1);
  if (!rest.starts_with("//") || rest.starts_with("///") || text.contains('\0')) return std::nullopt;

  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
  constexpr unsigned options = CURLU_NON_SUPPORT_SCHEME | CURLU_URLENCODE;
  if (curl_url_set(url.get(), CURLUPART_URL, std::string(text).c_str(), options) != CURLUE_OK)
    return std::nullopt;
  return Url{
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

bool is_loopback(const Url& url) {
  return url.host == "localhost" || url.host.ends_with(".localhost") || url.host == "[::1]" ||
         (url.host.starts_with("127.") && is_ipv4_address(url.host));
}

}  // namespace corvid::http
