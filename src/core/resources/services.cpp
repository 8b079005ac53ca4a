#include "core/resources/services.h"

#include "base/text.h"
#include "http/client.h"
#include "http/wire.h"
#include "os/env_text.h"

namespace corvid {
namespace {

std::string address(const char* variable, const char* usual) {
  std::string named = env_text(variable).value_or("");
  while (named.ends_with('/')) named.pop_back();
  return named.empty() ? usual : named;
}

}  // namespace

std::string git_host_address() {
  return address("GITHUB_SERVER_URL", "https://github.com");
}
std::string git_host_api_address() {
  return address("GITHUB_API_URL", "https://api.github.com");
}
std::string skills_service_address() {
  return address("SKILLS_API_URL", "https://skills.sh");
}

Result<Json> ask_service(const std::string& url, http::Headers headers, std::chrono::seconds timeout,
                         const CancelToken& cancel) {
  // Repositories move, but a key is for one host alone.
  const bool follow = !headers.has("Authorization");
  http::ClientResponse response = TRY(http::send(
      {.url = url, .headers = std::move(headers), .total_timeout = timeout, .follow_redirects = follow},
      cancel));
  if (response.status() < 200 || response.status() > 299)
    return fail("HTTP {} {}", response.status(), http::status_reason(response.status()));
  const auto text = response.read_all(64 << 20);
  return parse_json(to_utf8(text.value_or(""))).value_or(Json());
}

}  // namespace corvid
