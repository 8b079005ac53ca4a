#include "core/oauth/oauth.h"

#include "base/digest.h"
#include "base/ids.h"
#include "base/text.h"
#include "http/client.h"
#include "http/url.h"
#include "http/wire.h"

namespace corvid {
namespace {

constexpr std::chrono::milliseconds question_limit{15'000};
constexpr size_t longest_answer = 1 << 20;
constexpr size_t longest_reason = 500;

std::string form_encode(const OAuthValues& values) {
  std::vector<std::string> pairs;
  for (const auto& [key, value] : values)
    pairs.push_back(replace_all(percent_encode(key) + "=" + percent_encode(value), "%20", "+"));
  return join(pairs, "&");
}

/// The first value of that key.
std::optional<std::string> query_value(std::string_view query, std::string_view key) {
  for (const std::string_view pair : split(query, '&')) {
    const size_t equals = std::min(pair.find('='), pair.size());
    if (percent_decode(pair.substr(0, equals), /*plus_is_space=*/true) == key)
      return percent_decode(pair.substr(std::min(equals + 1, pair.size())), /*plus_is_space=*/true);
  }
  return std::nullopt;
}

struct Answer {
  int status = 0;
  std::string body;

  bool good() const { return status / 100 == 2; }
  std::string status_text() const {
    const std::string_view reason = http::status_reason(status);
    return fmt::format("{} {}", status, reason.empty() ? "<unknown status code>" : reason);
  }
};

Result<Answer> ask(http::ClientRequest request, const CancelToken& cancel) {
  auto response = TRY(http::send(std::move(request), cancel));
  const int status = response.status();
  return Answer{status, TRY(response.read_all(longest_answer))};
}

http::ClientRequest post(const std::string& url, std::string_view type, std::string body,
                         std::chrono::milliseconds limit) {
  return {.method = "POST",
          .url = url,
          .headers = {{"Content-Type", std::string(type)}, {"Accept", "application/json"}},
          .body = std::make_shared<const std::string>(std::move(body)),
          .total_timeout = limit};
}

// Services repeat what they refuse.
std::string hide(std::string text, const OAuthValues& values) {
  for (const auto& [key, value] : values)
    for (const char* secret : {"code", "code_verifier", "refresh_token", "client_secret"})
      if (key == secret && !value.empty()) text = replace_all(std::move(text), value, "***");
  return text;
}

// Metadata.

struct Found {
  std::optional<std::string> authorization_endpoint, token_endpoint, registration_endpoint;
  std::string scope;
  std::optional<std::string> other_server;  // where the login lies instead

  bool complete() const { return authorization_endpoint && token_endpoint; }
};

bool is_web_address(const std::string& text) {
  const auto url = http::parse_url(text);
  return url && (url->scheme == "http" || url->scheme == "https") && !url->host.empty();
}

void take(const Json& document, Found& found) {
  const auto take_address = [&](std::string_view key, std::optional<std::string>& place) {
    if (auto text = text_member(document, key); text && is_web_address(*text)) place = std::move(text);
  };
  take_address("authorization_endpoint", found.authorization_endpoint);
  take_address("token_endpoint", found.token_endpoint);
  take_address("registration_endpoint", found.registration_endpoint);
  const auto texts = [&](std::string_view key) {
    std::vector<std::string> texts;
    for (const Json& element : list_member(document, key))
      if (element.is_string()) texts.emplace_back(element.get_string());
    return texts;
  };
  if (member_or_null(document, "scopes_supported").is_array())
    found.scope = join(texts("scopes_supported"), " ");
  const auto servers = texts("authorization_servers");
  if (!found.other_server && !servers.empty()) found.other_server = servers.front();
}

Result<> ask_host(const std::string& url, Found& found, const CancelToken& cancel) {
  const auto address = http::parse_url(url);
  if (!address || address->host.empty()) return fail(ErrorKind::invalid, "invalid URL");
  for (const char* name :
       {"oauth-authorization-server", "openid-configuration", "oauth-protected-resource"}) {
    const auto answer = ask({.url = fmt::format("{}/.well-known/{}", address->origin(), name),
                             .total_timeout = question_limit,
                             .follow_redirects = true},
                            cancel);
    if (cancel.cancelled()) return fail_cancelled();
    const auto document = answer && answer->good() ? parse_json(answer->body) : Json();
    if (document) take(*document, found);
    if (found.complete()) break;
  }
  return {};
}

}  // namespace

PkcePair new_pkce_pair() {
  std::string verifier = replace_all(random_uuid() + random_uuid(), "-", "");
  std::string challenge = base64_url_encode(sha256(verifier));
  return {std::move(verifier), std::move(challenge)};
}

std::optional<std::string> oauth_login_url(const std::string& endpoint, const OAuthValues& values) {
  if (!is_web_address(endpoint)) return std::nullopt;
  std::string text = http::parse_url(endpoint)->text;
  text.resize(std::min(text.find('#'), text.size()));
  text += text.contains('?') ? '&' : '?';
  return text + form_encode(values);
}

std::optional<PastedLogin> read_pasted_login(std::string_view text) {
  text = trim(text);
  if (text.empty()) return std::nullopt;
  const auto url = http::parse_url(text);
  const size_t hash = text.find('#');
  if (url || (hash == std::string_view::npos && text.contains("code="))) {
    const std::string query = url ? url->query : std::string(text.substr(text.starts_with('?') ? 1 : 0));
    auto code = query_value(query, "code");
    if (!code) return std::nullopt;
    return PastedLogin{.code = *std::move(code), .state = query_value(query, "state")};
  }
  PastedLogin login{.code = std::string(text.substr(0, hash))};
  if (hash != std::string_view::npos) login.after_hash = std::string(text.substr(hash + 1));
  return login;
}

Result<Json> request_oauth_tokens(const OAuthTokenRequest& request, const CancelToken& cancel) {
  const bool as_json = request.form == OAuthTokenRequest::Form::json;
  JsonObject values;
  if (as_json)
    for (const auto& [key, value] : request.values) values[key] = value;
  const Answer answer =
      TRY(ask(post(request.endpoint, as_json ? "application/json" : "application/x-www-form-urlencoded",
                   as_json ? write_json(values) : form_encode(request.values), request.limit),
              cancel));
  const auto body = parse_json(answer.body);
  if (!answer.good())
    return fail(
        "token exchange HTTP {}: {}", answer.status_text(),
        first_bytes(hide(body ? write_json(*body) : to_utf8(answer.body), request.values), longest_reason));
  if (!body) return fail("the token answer isn't JSON: {}", body.error().message);
  if (!string_member(*body, "access_token")) return fail("token response has no access_token");
  return *body;
}

Result<OAuthServerMetadata> discover_oauth_server(const std::string& url, const CancelToken& cancel) {
  Found found;
  TRY(ask_host(url, found, cancel));
  if (!found.complete() && found.other_server) TRY(ask_host(*found.other_server, found, cancel));
  if (!found.authorization_endpoint) return fail("OAuth authorization endpoint not found");
  if (!found.token_endpoint) return fail("OAuth token endpoint not found");
  return OAuthServerMetadata{*std::move(found.authorization_endpoint), *std::move(found.token_endpoint),
                             std::move(found.registration_endpoint), std::move(found.scope)};
}

Result<OAuthClient> register_oauth_client(const std::string& endpoint, const std::string& redirect_uri,
                                          const CancelToken& cancel) {
  const JsonObject client{{"client_name", "corvid"},
                          {"redirect_uris", {redirect_uri}},
                          {"grant_types", {"authorization_code", "refresh_token"}},
                          {"response_types", {"code"}},
                          {"token_endpoint_auth_method", "none"}};
  const Answer answer =
      TRY(ask(post(endpoint, "application/json", write_json(client), question_limit), cancel));
  const auto body = parse_json(answer.body);
  if (!answer.good()) return fail("client registration HTTP {}", answer.status_text());
  if (!body) return fail("the registration answer isn't JSON: {}", body.error().message);
  auto id = text_member(*body, "client_id");
  if (!id) return fail("client registration returned no client_id");
  return OAuthClient{*std::move(id), text_member(*body, "client_secret")};
}

}  // namespace corvid
