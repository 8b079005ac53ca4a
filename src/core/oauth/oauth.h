// Signing in with OAuth 2.0: from the address of a service to its login page, to a token, and to the next one
// when that has run out. Whom the tokens are for, and where they are kept, is the callers' business.
//
// Codes, verifiers and tokens go to the named address only, never along a redirect, and no error repeats
// them.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/cancel.h"
#include "base/json.h"
#include "http/client.h"

namespace corvid::oauth {

/// In their order, and encoded by whoever sends them.
using Pairs = std::vector<std::pair<std::string_view, std::string>>;

struct Answer {
  int status;
  std::string text;  // without the credentials in the request's headers
  http::Peer from = {};

  bool ok() const { return status >= 200 && status <= 299; }
  bool refused() const { return status == 400 || status == 401 || status == 403; }  // for good
  std::string status_text() const;                                                  // "400 Bad Request"
  std::string_view excerpt() const;                                                 // fit for an error
};
/// Follows a redirect only when the request says so. Fails beyond 1 MiB.
Result<Answer> ask(http::ClientRequest request, const CancelToken& cancel);
/// A POST of a form. It takes 20 seconds at most.
http::ClientRequest form_request(std::string url, const Pairs& form, http::Headers headers = {});

/// Proves that whoever brings the code is the one who asked for it. Both are texts of letters, digits, "-",
/// "_".
struct PkcePair {
  std::string verifier;   // stays here until the code is exchanged
  std::string challenge;  // its SHA-256, for the login page
};
PkcePair new_pkce_pair();

/// Where a service lets people sign in, as it says itself. What it doesn't name is empty, as are addresses
/// that no browser should open.
struct ServerMetadata {
  std::string authorization_endpoint;
  std::string token_endpoint;
  std::string registration_endpoint;
  std::string scope;                   // what can be asked for, separated by blanks
  std::string resource;                // what the tokens are for, where the login wants to hear it
  bool wants_basic = false;            // a client's secret goes as Basic credentials
  std::optional<http::Peer> named_by;  // who says all this
};
/// Asks the host of the service, and if it only names another server for this, that one. Then the service
/// itself is asked `refused`, a request that needs a login: its answer may tell what is missing. Fails when
/// no address for the login or for the tokens is found. Each request takes 15 seconds at most.
///
/// A service elsewhere can't name this machine, here or below.
Result<ServerMetadata> find_server_metadata(const http::ClientRequest& refused, const CancelToken& cancel);

struct Client {
  std::string id;
  std::optional<std::string> secret = {};
};
/// Introduces this program to a service that hasn't heard of it. Takes 15 seconds at most.
Result<Client> register_client(const ServerMetadata& place, const std::string& redirect_uri,
                               const CancelToken& cancel);

/// The address that the browser opens: the pairs follow what the endpoint's own query holds. Nothing when it
/// is no http or https address.
std::optional<std::string> login_url(std::string_view authorization_endpoint, const Pairs& query);

struct PastedCode {
  std::string code;
  std::optional<std::string> state = {};
  std::optional<std::string> issuer = {};  // who gave the code, where the login page says so
};
/// What stands behind a "#" in a pasted code.
enum class BehindHash : uint8_t { state, nothing };
/// Reads what a person brings back: the address that the login ended at, its query alone, or the bare code.
/// Nothing when there is no code in it.
std::optional<PastedCode> read_pasted_code(std::string_view text, BehindHash behind_hash);

/// Where codes and old tokens are exchanged for new ones.
struct TokenServer {
  std::string endpoint;
  Client client;
  enum class Body : uint8_t { form, json } body = Body::form;
  std::chrono::milliseconds time_limit{20'000};
  // As in ServerMetadata:
  std::string resource = {};
  bool wants_basic = false;
  std::optional<http::Peer> named_by = {};
};
TokenServer token_server(const ServerMetadata& place, Client client);
/// Fails when the code comes from a login that wouldn't have it exchanged there: somebody wants to get hold
/// of another service's code.
Result<> check_issuer(const std::string& issuer, const ServerMetadata& place, const CancelToken& cancel);

/// A service may name any time: this one can be turned into milliseconds and added to others.
int64_t sane_seconds(int64_t seconds);

struct Tokens {
  std::string access;
  std::optional<std::string> refresh;  // absent when the old one stays valid, or there is none
  std::optional<int64_t> expires_in;   // in seconds
  Json answer;                         // all that the service said
};

struct CodeGrant {
  std::string code;
  std::string redirect_uri;  // as the login page got it
  std::string verifier;
  std::optional<std::string> state = {};  // for services that want to see it again
};

/// Both fail with kind permission_denied when the service refuses the code or the token for good, and with
/// kind cancelled when the token has fired.
Result<Tokens> exchange_code(const TokenServer& server, const CodeGrant& grant, const CancelToken& cancel);
Result<Tokens> renew_token(const TokenServer& server, const std::string& refresh_token,
                           const CancelToken& cancel);

}  // namespace corvid::oauth
