#include "base/ids.h"
#include "base/queue.h"
#include "core/models/account_services.h"
#include "core/models/accounts.h"
#include "core/models/credentials.h"
#include "core/oauth/oauth.h"
#include "core/sign_in/flows.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;

constexpr const char* scope =
    "org:create_api_key user:profile user:inference user:sessions:claude_code user:mcp_servers "
    "user:file_upload";

}  // namespace

Result<> sign_in_with_code(const SignInContext& context, const TellSignInEvent& tell,
                           const CancelToken& cancel) {
  const oauth::PkcePair pkce = oauth::new_pkce_pair();
  const std::string state = random_uuid();
  const std::string callback = service_url(Service::anthropic_console, "/oauth/code/callback");
  const auto url = oauth::login_url(service_url(Service::anthropic_login, "/oauth/authorize"),
                                    {{"code", "true"},
                                     {"client_id", client_id(Service::anthropic_login)},
                                     {"response_type", "code"},
                                     {"redirect_uri", callback},
                                     {"scope", scope},
                                     {"code_challenge", pkce.challenge},
                                     {"code_challenge_method", "S256"},
                                     {"state", state}});
  if (!url) return fail("The address of the login page is not valid");

  const OneShot<std::string> answer;
  const auto question = context.questions.ask("anthropic-" + random_uuid(),
                                              [answer](const std::string& text) { return answer.set(text); });
  tell({{"type", "auth"},
        {"url", *url},
        {"instructions",
         "Complete login in your browser, then paste the authorization code or final redirect URL here."},
        {"token", question->token()}});
  const auto text = answer.wait_for(10min, cancel);
  if (!text) return fail(ErrorKind::cancelled, "");
  const auto pasted = oauth::read_pasted_code(*text, oauth::BehindHash::state);
  if (!pasted) return fail("No authorization code in the pasted value");
  if (pasted->state && pasted->state != state) return fail("OAuth state mismatch");
  const oauth::Tokens tokens = TRY(oauth::exchange_code(
      anthropic_token_server(),
      {.code = pasted->code, .redirect_uri = callback, .verifier = pkce.verifier, .state = state}, cancel));
  return save_credential(context.paths, "anthropic", account_json(make_anthropic_account(tokens)));
}

}  // namespace corvid
