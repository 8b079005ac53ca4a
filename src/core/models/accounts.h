// Accounts that models are asked with in place of a key. Their tokens last for an hour or less, and are
// renewed when a request needs one. core/sign_in makes them.
#pragma once

#include <optional>
#include <string>

#include "base/cancel.h"
#include "base/json.h"
#include "core/oauth/oauth.h"
#include "core/settings/paths.h"

namespace corvid {

/// As auth.json holds it. Its members are the engine's as well.
struct Account {
  std::string refresh;
  std::string access;
  int64_t expires = 0;  // milliseconds since 1970
};
Json account_json(const Account& account);

/// Where the codes and tokens of Anthropic's accounts are exchanged, and what comes of it.
oauth::TokenServer anthropic_token_server();
Account make_anthropic_account(const oauth::Tokens& tokens);
/// What models are asked with is made from the lasting token of a GitHub account.
Result<Account> make_copilot_account(const std::string& github_token, const CancelToken& cancel);

/// The token of an account, as auth.json holds it. One that has run out is renewed first, and stored: once,
/// however many ask. Nothing when the account has none, or the token has fired; the renewal goes on then,
/// since it may have cost the account its old token.
std::optional<std::string> find_account_token(const AgentPaths& paths, const std::string& provider,
                                              const Json& account, const CancelToken& cancel);

}  // namespace corvid
