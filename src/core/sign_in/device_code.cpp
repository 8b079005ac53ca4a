#include <algorithm>

#include "core/models/account_services.h"
#include "core/models/accounts.h"
#include "core/models/credentials.h"
#include "core/oauth/oauth.h"
#include "core/sign_in/flows.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;

std::string text_or_empty(const Json& json, std::string_view key) {
  return std::string(string_member(json, key).value_or(""));
}

int64_t seconds_or(const Json& json, std::string_view key, int64_t usual) {
  const Json* seconds = find_member(json, key);
  return seconds && seconds->is_int64() && seconds->get_int64() >= 0 ? seconds->get_int64() : usual;
}

Result<Json> post(std::string_view path, const oauth::Pairs& form, const CancelToken& cancel) {
  const oauth::Answer answer = TRY(oauth::ask(
      oauth::form_request(service_url(Service::github, path), form,
                          {{"Accept", "application/json"}, {"User-Agent", "GitHubCopilotChat/0.35.0"}}),
      cancel));
  auto json = parse_json(answer.text);
  if (!json)
    return fail("{} answered HTTP {} without JSON", service_url(Service::github, ""), answer.status_text());
  return *std::move(json);
}

// Waits until the person has agreed; gives the account's lasting token.
Result<std::string> wait_for_consent(const Json& device, std::chrono::seconds interval, int64_t expires_in,
                                     const CancelToken& cancel) {
  using Clock = std::chrono::steady_clock;
  const auto deadline = Clock::now() + std::chrono::seconds(expires_in) + 30s;
  while (Clock::now() < deadline) {
    if (!cancel.sleep_for(interval)) return fail(ErrorKind::cancelled, "");
    const auto answer = post("/login/oauth/access_token",
                             {{"client_id", client_id(Service::github)},
                              {"device_code", text_or_empty(device, "device_code")},
                              {"grant_type", "urn:ietf:params:oauth:grant-type:device_code"}},
                             cancel);
    if (!answer) continue;  // the next one may get through
    if (const auto token = string_member(*answer, "access_token"); token && !token->empty())
      return std::string(*token);
    const std::string error = text_or_empty(*answer, "error");
    if (error == "slow_down" && !cancel.sleep_for(5s)) return fail(ErrorKind::cancelled, "");
    if (!error.empty() && error != "authorization_pending" && error != "slow_down")
      return fail("{}", string_member(*answer, "error_description").value_or(error));
  }
  return fail("Device login expired");
}

}  // namespace

Result<> sign_in_with_device(const SignInContext& context, const TellSignInEvent& tell,
                             const CancelToken& cancel) {
  const std::string client = client_id(Service::github);
  if (client.empty())
    return fail("No client id is configured for this login. Set {} and start the server again.",
                client_id_variable(Service::github));
  const Json device =
      TRY(post("/login/device/code", {{"client_id", client}, {"scope", "read:user"}}, cancel));
  if (text_or_empty(device, "device_code").empty()) return fail("GitHub did not return a device code");
  const int64_t interval = std::clamp<int64_t>(seconds_or(device, "interval", 5), 1, 30);
  const int64_t expires_in = std::min<int64_t>(seconds_or(device, "expires_in", 900), 86'400);
  tell({{"type", "device_code"},
        {"userCode", text_or_empty(device, "user_code")},
        {"verificationUri", text_or_empty(device, "verification_uri")},
        {"intervalSeconds", interval},
        {"expiresInSeconds", expires_in}});
  const std::string token = TRY(wait_for_consent(device, std::chrono::seconds(interval), expires_in, cancel));
  const Account account = TRY(make_copilot_account(token, cancel));
  return save_credential(context.paths, "github-copilot", account_json(account));
}

}  // namespace corvid
