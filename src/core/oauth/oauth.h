// Signing in somewhere in the user's name: OAuth 2.0 with a code that the browser brings, and PKCE. Whose
// login it is, and where tokens are kept, is the caller's business.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/cancel.h"
#include "base/json.h"

namespace corvid {

/// A secret that only its hash goes ahead of.
struct PkcePair {
  std::string verifier;
  std::string challenge;  // by the method S256
};
PkcePair new_pkce_pair();

using OAuthValues = std::vector<std::pair<std::string, std::string>>;

/// The address that a browser is sent to, with these values behind those that it has. Nothing when it is no
/// web address.
std::optional<std::string> oauth_login_url(const std::string& endpoint, const OAuthValues& values);

/// What a person has copied from the browser: an address with `code` and perhaps `state`, only its query, or
/// the bare code.
struct PastedLogin {
  std::string code;
  std::optional<std::string> state;
  std::optional<std::string> after_hash;  // of a bare code: some services put the state there
};
/// Nothing when no code is in it.
std::optional<PastedLogin> read_pasted_login(std::string_view text);

struct OAuthTokenRequest {
  enum class Form : uint8_t { urlencoded, json };

  std::string endpoint;
  OAuthValues values;
  Form form = Form::urlencoded;
  std::chrono::milliseconds limit{20'000};
};
/// Exchanges a code or renews a token, as the values say. The whole answer, which has an `access_token`.
Result<Json> request_oauth_tokens(const OAuthTokenRequest& request, const CancelToken& cancel);

// For servers that nobody knows beforehand.

struct OAuthServerMetadata {
  std::string authorization_endpoint;
  std::string token_endpoint;
  std::optional<std::string> registration_endpoint;
  std::string scope;  // all that there are, or empty
};
/// Asks the host of `url` where the login lies.
Result<OAuthServerMetadata> discover_oauth_server(const std::string& url, const CancelToken& cancel);

struct OAuthClient {
  std::string id;
  std::optional<std::string> secret;
};
Result<OAuthClient> register_oauth_client(const std::string& endpoint, const std::string& redirect_uri,
                                          const CancelToken& cancel);

}  // namespace corvid
