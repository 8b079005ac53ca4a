// The tokens of accounts last for an hour or less, and are renewed when a request needs one.
#pragma once

#include <optional>
#include <string>

#include "base/cancel.h"
#include "base/json.h"
#include "core/settings/paths.h"

namespace corvid {

/// The token of an account, as auth.json holds it. One that has run out is renewed first, and stored: once,
/// however many ask. Where that can't be done it is the old one, which the service will refuse. Nothing when
/// the account has none, or the token has fired; the renewal goes on then, since it may have cost the account
/// its old token.
std::optional<std::string> find_account_token(const AgentPaths& paths, const std::string& provider,
                                              const Json& account, const CancelToken& cancel);

}  // namespace corvid
