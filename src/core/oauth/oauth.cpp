#include "core/oauth/oauth.h"

#include <algorithm>

#include "base/ids.h"
#include "base/text.h"
#include "core/settings/json_file.h"
#include "http/client.h"
#include "http/url.h"
#include "http/wire.h"

namespace corvid::oauth {
namespace {

constexpr auto usual_time_limit = std::chrono::seconds(15);

std::string encode_pairs(const Pairs& pairs) {
  std::string text;
  for (const auto& [key, value] : pairs)
    text += fmt::format("{}{}={}", text.empty() ? "" : "&", percent_encode(key),
                        replace_all(percent_encode(value), "%20", "+"));
  return text;
}

std::optional<std::string> find_in_query(std::string_view query, std::string_view key) {
  for (const std::string_view pair : split(query, '&')) {
    const size_t equals = std::min(pair.find('='), pair.size());
    if (percent_decode(pair.substr(0, equals), /*plus_is_space=*/true) == key)
      return to_utf8(percent_decode(pair.substr(std::min(equals + 1, pair.size())), /*plus_is_space=*/true));
  }
  return std::nullopt;
}

struct Document {
  Json content;  // null when there is none
  http::Peer from;
};

// The member when it is an address that a browser may open and a secret may go to.
void take_address(const Document& document, std::string_view key, std::string& address) {
  const auto text = string_member(document.content, key);
  const auto url = text ? http::parse_url(*text) : std::nullopt;
  if (!url || (url->scheme != "http" && url->scheme != "https")) return;
  if (http::leads_here(*url) && document.from.place() != http::Peer::Place::here) return;
  address = *text;
}

bool is_complete(const ServerMetadata& metadata) {
  return !metadata.authorization_endpoint.empty() && !metadata.token_endpoint.empty();
}

// Services keep the document at their root. With a path, it stands for one of several customers, and comes
// between the root and the document's name or behind it.
std::vector<std::string> metadata_addresses(const http::Url& url, bool with_path) {
  const std::string root = url.origin(), place = root + "/.well-known/";
  std::vector<std::string> addresses;
  if (const std::string_view path = url.path; with_path && path != "/") {
    const std::string_view tenant = path.substr(0, path.find_last_not_of('/') + 1);
    addresses.push_back(fmt::format("{}oauth-authorization-server{}", place, tenant));
    addresses.push_back(fmt::format("{}{}/.well-known/openid-configuration", root, tenant));
  }
  for (const char* name : {"oauth-authorization-server", "openid-configuration", "oauth-protected-resource"})
    addresses.push_back(place + name);
  return addresses;
}

Document fetch_document(const std::string& url, const std::optional<http::Peer>& named_by,
                        const CancelToken& cancel, std::chrono::seconds connect_timeout = usual_time_limit) {
  const auto answer = ask({.url = url,
                           .connect_timeout = connect_timeout,
                           .total_timeout = usual_time_limit,
                           .follow_redirects = true,
                           .named_by = named_by},
                          cancel);
  if (!answer || !answer->ok()) return {};
  return {parse_json(answer->text).value_or(nullptr), answer->from};
}

void take_scopes(const Json& document, ServerMetadata& metadata) {
  if (const auto scopes = text_elements(find_member(document, "scopes_supported")))
    metadata.scope = join(*scopes, " ");
}

void take_metadata(const Document& document, ServerMetadata& metadata) {
  const Json& content = document.content;
  if (content.is_null()) return;
  take_address(document, "authorization_endpoint", metadata.authorization_endpoint);
  take_address(document, "token_endpoint", metadata.token_endpoint);
  take_address(document, "registration_endpoint", metadata.registration_endpoint);
  take_scopes(content, metadata);
  if (const auto methods = text_elements(find_member(content, "token_endpoint_auth_methods_supported"))) {
    const auto takes = [&](std::string_view method) {
      return std::ranges::find(*methods, method) != methods->end();
    };
    metadata.wants_basic = takes("client_secret_basic") && !takes("client_secret_post");
  }
  // Of several servers that told parts of it, the farthest counts: any of the addresses may be from there.
  if (!metadata.named_by || metadata.named_by->place() <= document.from.place())
    metadata.named_by = document.from;
}

// The server that a document names for the login, if it does.
std::string login_server(const Json& document) {
  const auto servers = text_elements(find_member(document, "authorization_servers"));
  return servers && !servers->empty() ? servers->front() : "";
}

// Gives the server that a document names for the login, if it does.
std::string collect_metadata(const http::Url& url, bool with_path, const std::optional<http::Peer>& named_by,
                             ServerMetadata& metadata, const CancelToken& cancel) {
  std::string other;
  for (const std::string& address : metadata_addresses(url, with_path)) {
    const Document document = fetch_document(address, named_by, cancel);
    take_metadata(document, metadata);
    if (is_complete(metadata) || cancel.cancelled()) break;
    if (std::string named = login_server(document.content); !named.empty()) other = std::move(named);
  }
  return other;
}

// A parameter of a WWW-Authenticate header; empty when it isn't there.
std::string challenge_parameter(std::string_view challenge, std::string_view name) {
  const std::string lower = to_lower_ascii(challenge);
  for (size_t at = 0; (at = lower.find(name, at)) != std::string::npos; at += name.size()) {
    std::string_view rest = challenge.substr(at + name.size());
    const bool is_name = at > 0 && (lower[at - 1] == ' ' || lower[at - 1] == ',');
    if (!is_name || !skip_prefix(rest, "=")) continue;
    const bool is_quoted = skip_prefix(rest, "\"");
    return std::string(rest.substr(0, rest.find_first_of(is_quoted ? "\"" : ", ")));
  }
  return "";
}

// Whether a document about `resource` speaks for this service. Otherwise one service could ask people for the
// tokens of another.
bool covers(const std::string& resource, const http::Url& service) {
  const auto url = http::parse_url(resource);
  const auto folder = [](std::string path) { return path.ends_with('/') ? path : path + '/'; };
  return url && url->origin() == service.origin() && folder(service.path).starts_with(folder(url->path));
}

// Takes the login that the service itself names when it refuses somebody, or in the document for its path.
// One that is known already stays: then the refusal can only add what its tokens have to be for.
void ask_service(http::ClientRequest refused, const http::Url& service, ServerMetadata& known,
                 const CancelToken& cancel) {
  refused.total_timeout = usual_time_limit;
  refused.follow_redirects = true;
  const auto answer = http::send(std::move(refused), cancel);
  if (!answer) return;
  std::string challenge;
  for (const auto& [name, value] : answer->headers())
    if (answer->status() == 401 && equals_ignoring_ascii_case(name, "www-authenticate"))
      challenge += ' ' + value;

  const auto named = http::resolve_url(service.text, challenge_parameter(challenge, "resource_metadata"));
  const std::string of_path = service.origin() + "/.well-known/oauth-protected-resource" + service.path;
  const std::pair<std::string, std::optional<http::Peer>> places[]{
      {named ? named->text : "", answer->peer()}, {is_complete(known) ? "" : of_path, std::nullopt}};
  // Some name a place that only their neighbours can reach. Nobody should wait long for what isn't needed.
  const auto connect_timeout = is_complete(known) ? std::chrono::seconds(3) : usual_time_limit;
  for (const auto& [address, named_by] : places) {
    const Document document =
        address.empty() ? Document() : fetch_document(address, named_by, cancel, connect_timeout);
    const auto resource = string_member(document.content, "resource");
    if (!resource || !covers(std::string(*resource), service)) continue;
    ServerMetadata metadata = is_complete(known) ? known : ServerMetadata();
    if (const auto login = http::parse_url(login_server(document.content)); login && !is_complete(known)) {
      collect_metadata(*login, /*with_path=*/true, document.from, metadata, cancel);
      take_scopes(document.content, metadata);
      if (std::string scope = challenge_parameter(challenge, "scope"); !scope.empty())
        metadata.scope = std::move(scope);
    }
    if (!is_complete(metadata)) continue;
    metadata.resource = *resource;
    known = std::move(metadata);
    return;
  }
}

// Services repeat what they refuse.
std::string without_secrets(std::string text, const Pairs& members) {
  for (const auto& [key, value] : members)
    if (key != "grant_type" && key != "client_id" && key != "redirect_uri" && key != "resource" &&
        !value.empty())
      text = replace_all(std::move(text), value, "***");
  return text;
}

Result<Tokens> request_tokens(const TokenServer& server, Pairs members, const CancelToken& cancel) {
  http::Headers headers{{"Accept", "application/json"}};
  if (!server.resource.empty()) members.emplace_back("resource", server.resource);
  if (server.client.secret && server.wants_basic) {
    std::erase_if(members, [](const auto& member) { return member.first == "client_id"; });
    headers.add("Authorization", "Basic " + base64_encode(percent_encode(server.client.id) + ':' +
                                                          percent_encode(*server.client.secret)));
  } else if (server.client.secret) {
    members.emplace_back("client_secret", *server.client.secret);
  }
  http::ClientRequest request = form_request(server.endpoint, members, std::move(headers));
  request.named_by = server.named_by;
  if (server.body == TokenServer::Body::json) {
    JsonObject object;
    for (const auto& [key, value] : members) object[key] = value;
    request.headers.set("Content-Type", "application/json");
    request.body = std::make_shared<const std::string>(write_json(object));
  }
  request.total_timeout = server.time_limit;
  const auto answer = ask(std::move(request), cancel);
  if (!answer) return fail(answer.error().kind, "token exchange failed: {}", answer.error().message);
  auto document = parse_json(answer->text);
  if (!answer->ok()) {
    const std::string text = document ? write_json(*document) : answer->text;
    const Answer shown{answer->status, without_secrets(text, members)};
    return fail(answer->refused() ? ErrorKind::permission_denied : ErrorKind::other,
                "token exchange HTTP {}: {}", shown.status_text(), shown.excerpt());
  }
  if (!document) return fail("token response is not JSON");
  const auto access = string_member(*document, "access_token"),
             refresh = string_member(*document, "refresh_token");
  if (!access || access->empty()) return fail("token response has no access_token");
  const Json* expires_in = find_member(*document, "expires_in");
  Tokens tokens{.access = std::string(*access)};
  if (refresh && !refresh->empty()) tokens.refresh = *refresh;
  if (expires_in && expires_in->is_int64()) tokens.expires_in = expires_in->get_int64();
  tokens.answer = *std::move(document);
  return tokens;
}

}  // namespace

std::string Answer::status_text() const {
  return fmt::format("{} {}", status, http::status_reason(status));
}

std::string_view Answer::excerpt() const {
  return first_bytes(text, 500);
}

Result<Answer> ask(http::ClientRequest request, const CancelToken& cancel) {
  constexpr size_t limit = 1 << 20;
  const http::Headers headers = request.headers;
  auto response = TRY(http::send(std::move(request), cancel));
  const std::string text = TRY(response.read_all(limit));
  return Answer{response.status(), http::hide_credentials(to_utf8(text), headers), response.peer()};
}

http::ClientRequest form_request(std::string url, const Pairs& form, http::Headers headers) {
  headers.add("Content-Type", "application/x-www-form-urlencoded");
  return {.method = "POST",
          .url = std::move(url),
          .headers = std::move(headers),
          .body = std::make_shared<const std::string>(encode_pairs(form)),
          .total_timeout = std::chrono::seconds(20)};
}

PkcePair new_pkce_pair() {
  PkcePair pair{.verifier = random_hex(64)};
  pair.challenge = base64url_encode(sha256(pair.verifier));
  return pair;
}

Result<ServerMetadata> find_server_metadata(const http::ClientRequest& refused, const CancelToken& cancel) {
  const auto service = http::parse_url(refused.url);
  if (!service) return fail("invalid URL");
  ServerMetadata metadata;
  const std::string other = collect_metadata(*service, /*with_path=*/false, std::nullopt, metadata, cancel);
  const auto named_by = metadata.named_by;
  if (const auto named = http::parse_url(other); named && !is_complete(metadata))
    collect_metadata(*named, /*with_path=*/true, named_by, metadata, cancel);
  if (!cancel.cancelled()) ask_service(refused, *service, metadata, cancel);
  if (cancel.cancelled()) return fail(ErrorKind::cancelled, "cancelled");
  if (metadata.authorization_endpoint.empty()) return fail("OAuth authorization endpoint not found");
  if (metadata.token_endpoint.empty()) return fail("OAuth token endpoint not found");
  return metadata;
}

Result<Client> register_client(const ServerMetadata& place, const std::string& redirect_uri,
                               const CancelToken& cancel) {
  const Json request{{"client_name", "corvid"},
                     {"redirect_uris", JsonArray{redirect_uri}},
                     {"grant_types", JsonArray{"authorization_code", "refresh_token"}},
                     {"response_types", JsonArray{"code"}},
                     {"token_endpoint_auth_method", "none"}};
  const Answer answer =
      TRY(ask({.method = "POST",
               .url = place.registration_endpoint,
               .headers = {{"Content-Type", "application/json"}, {"Accept", "application/json"}},
               .body = std::make_shared<const std::string>(write_json(request)),
               .total_timeout = usual_time_limit,
               .named_by = place.named_by},
              cancel));
  if (!answer.ok()) return fail("client registration HTTP {}", answer.status_text());
  const Json document = parse_json(answer.text).value_or(nullptr);
  const auto id = string_member(document, "client_id"), secret = string_member(document, "client_secret");
  if (!id) return fail("client registration returned no client_id");
  Client client{std::string(*id)};
  if (secret) client.secret = *secret;
  return client;
}

std::optional<std::string> login_url(std::string_view authorization_endpoint, const Pairs& query) {
  const auto url = http::parse_url(authorization_endpoint);
  if (!url || (url->scheme != "http" && url->scheme != "https")) return std::nullopt;
  std::string address = url->text.substr(0, url->text.find('#'));
  address += url->query.empty() ? (address.ends_with('?') ? "" : "?") : "&";
  return address + encode_pairs(query);
}

int64_t sane_seconds(int64_t seconds) {
  constexpr int64_t year_5000 = 95'617'584'000;
  return std::clamp<int64_t>(seconds, 0, year_5000);
}

std::optional<PastedCode> read_pasted_code(std::string_view text, BehindHash behind_hash) {
  text = trim(text);
  const auto read_query = [](std::string_view query) -> std::optional<PastedCode> {
    const auto code = find_in_query(query, "code");
    if (!code || code->empty()) return std::nullopt;
    return PastedCode{*code, find_in_query(query, "state"), find_in_query(query, "iss")};
  };
  if (const auto url = http::parse_url(text)) return read_query(url->query);
  const size_t hash = text.find('#');
  PastedCode pasted{std::string(text.substr(0, hash))};
  if (hash != text.npos && behind_hash == BehindHash::state) pasted.state = text.substr(hash + 1);
  if (!pasted.state && pasted.code.contains("code="))
    return read_query(std::string_view(pasted.code).substr(pasted.code.find('?') + 1));
  return pasted.code.empty() ? std::nullopt : std::optional(pasted);
}

TokenServer token_server(const ServerMetadata& place, Client client) {
  return {.endpoint = place.token_endpoint,
          .client = std::move(client),
          .resource = place.resource,
          .wants_basic = place.wants_basic,
          .named_by = place.named_by};
}

Result<> check_issuer(const std::string& issuer, const ServerMetadata& place, const CancelToken& cancel) {
  const auto url = http::parse_url(issuer), endpoint = http::parse_url(place.token_endpoint);
  if (url && endpoint && url->origin() == endpoint->origin()) return {};
  ServerMetadata own;
  if (url) collect_metadata(*url, /*with_path=*/true, place.named_by, own, cancel);
  if (own.token_endpoint == place.token_endpoint) return {};
  return fail("The login at {} doesn't belong to this server", url ? url->address() : issuer);
}

Result<Tokens> exchange_code(const TokenServer& server, const CodeGrant& grant, const CancelToken& cancel) {
  Pairs members{{"grant_type", "authorization_code"},
                {"code", grant.code},
                {"redirect_uri", grant.redirect_uri},
                {"client_id", server.client.id},
                {"code_verifier", grant.verifier}};
  if (grant.state) members.emplace_back("state", *grant.state);
  return request_tokens(server, std::move(members), cancel);
}

Result<Tokens> renew_token(const TokenServer& server, const std::string& refresh_token,
                           const CancelToken& cancel) {
  return request_tokens(
      server,
      {{"grant_type", "refresh_token"}, {"refresh_token", refresh_token}, {"client_id", server.client.id}},
      cancel);
}

}  // namespace corvid::oauth
