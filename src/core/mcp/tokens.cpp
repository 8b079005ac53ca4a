#include "core/mcp/tokens.h"

#include "base/log.h"
#include "base/record.h"
#include "base/text.h"
#include "base/time.h"
#include "base/turns.h"
#include "core/settings/json_file.h"
#include "http/url.h"
#include "os/path.h"

namespace corvid {
namespace {

constexpr int64_t renew_before_ms = 10'000;

std::string auth_path(const AgentPaths& paths) {
  return join_path(paths.agent_dir, "mcp-auth.json");
}

// Where each login's tokens are renewed, and what for. Other programs write whole logins into the file above.
std::string origins_path(const AgentPaths& paths) {
  return join_path(paths.agent_dir, "mcp-token-origins.json");
}

std::string member_name(const std::string& server, const std::string& url) {
  return fmt::format("mcp__{}|{}", replace_all(server, "-", "_"), url);
}

Json expiry(const Json& tokens) {
  const Json& seconds = member_or_null(tokens, "expires_in");
  return seconds.is_int64() ? Json(now_ms() + oauth::sane_seconds(seconds.get_int64()) * 1000) : Json();
}

/// The login as it is stored; null without one.
Json read_login(const AgentPaths& paths, const std::string& server, const std::string& url) {
  const auto file = read_json_object_file(auth_path(paths));
  return file ? member_or_null(*file, member_name(server, url)) : Json();
}

std::optional<std::string> access_token(const Json& login) {
  return text_member(member_or_null(login, "tokens"), "access_token");
}

bool has_run_out(const Json& login) {
  const auto expires_at = number_member(login, "tokensExpireAt");
  return expires_at && *expires_at < static_cast<double>(now_ms() + renew_before_ms);
}

// Another program may have signed in anew meanwhile, as another client: then this is a new login.
Json origin_record(const oauth::TokenServer& from) {
  const auto endpoint = http::parse_url(from.endpoint);
  return {{"client_id", from.client.id},
          {"origin", endpoint ? endpoint->origin() : ""},
          {"resource", from.resource}};
}

Result<> store_origin(const AgentPaths& paths, const std::string& member, const oauth::TokenServer& from) {
  TRY(change_json_file(origins_path(paths), [&](JsonObject& file) -> Result<> {
    file[member] = origin_record(from);
    return {};
  }));
  return {};
}

// A server may name any place for this. One that names another than at the sign-in would get a token, and a
// client's secret, that belong to somebody else. What the tokens are for stays as well: a server doesn't say
// it while it is out of order.
Result<> keep_to_sign_in(const AgentPaths& paths, const std::string& member, oauth::TokenServer& from) {
  const auto file = read_json_object_file(origins_path(paths));
  const Json known = file ? member_or_null(*file, member) : Json(), now = origin_record(from);
  if (member_or_null(known, "client_id") != now.at("client_id")) return store_origin(paths, member, from);
  if (member_or_null(known, "origin") != now.at("origin"))
    return fail("the server names another place for it than at the sign-in: {}",
                write_json(now.at("origin")));
  if (auto resource = text_member(known, "resource"); resource && !resource->empty())
    from.resource = *std::move(resource);
  else if (!from.resource.empty())
    return store_origin(paths, member, from);
  return {};
}

// The answer takes the place of the old tokens. The old refresh token stays if it brings none.
Result<Json> renew(const AgentPaths& paths, const std::string& member, const Json& login,
                   const std::string& url, const CancelToken& cancel) {
  const auto refresh_token = text_member(member_or_null(login, "tokens"), "refresh_token");
  if (!refresh_token) return fail("there is no refresh token");
  const Json& client = member_or_null(login, "clientInformation");
  oauth::TokenServer server = oauth::token_server(
      TRY(find_mcp_login(url, cancel)),
      {text_member(client, "client_id").value_or(""), text_member(client, "client_secret")});
  TRY(keep_to_sign_in(paths, member, server));
  Json tokens = TRY(oauth::renew_token(server, *refresh_token, cancel)).answer;
  tokens.get_object().emplace("refresh_token", *refresh_token);
  return tokens;
}

}  // namespace

std::optional<std::string> mcp_access_token(const AgentPaths& paths, const std::string& server,
                                            const std::string& url, const CancelToken& cancel) {
  Json login = read_login(paths, server, url);
  if (!has_run_out(login)) return access_token(login);
  // A refresh token may count only once: conversations renew one after another.
  static Turns turns;
  const auto turn = turns.take(auth_path(paths), cancel);
  if (!turn) return std::nullopt;
  login = read_login(paths, server, url);
  if (!has_run_out(login)) return access_token(login);
  const auto tokens = renew(paths, member_name(server, url), login, url, cancel);
  if (!tokens) {
    log_warn("corvid_core::mcp_runtime", "an MCP server's login could not be renewed",
             {{"server", server}, {"error", tokens.error().message}});
    return access_token(login);  // the server has the last word
  }
  const auto stored = change_json_file(auth_path(paths), [&](JsonObject& file) -> Result<> {
    Json* kept = file.if_contains(member_name(server, url));
    if (!kept || !kept->is_object()) return {};  // signed out meanwhile
    kept->get_object()["tokens"] = *tokens;
    kept->get_object()["tokensExpireAt"] = expiry(*tokens);
    return {};
  });
  if (!stored)
    log_warn("corvid_core::mcp_runtime", "an MCP server's renewed login could not be stored",
             {{"server", server}, {"error", stored.error().message}});
  return text_member(*tokens, "access_token");
}

Result<oauth::ServerMetadata> find_mcp_login(const std::string& url, const CancelToken& cancel) {
  // It changes nothing, should a server answer it all the same.
  const Json ping{{"jsonrpc", "2.0"}, {"id", 1}, {"method", "ping"}};
  return oauth::find_server_metadata(
      {.method = "POST",
       .url = url,
       .headers = {{"Accept", "application/json, text/event-stream"}, {"Content-Type", "application/json"}},
       .body = std::make_shared<const std::string>(write_json(ping))},
      cancel);
}

bool has_mcp_login(const AgentPaths& paths, const std::string& server, const std::string& url) {
  return access_token(read_login(paths, server, url)).has_value();
}

Result<> store_mcp_login(const AgentPaths& paths, const std::string& server, const std::string& url,
                         const Json& tokens, const oauth::TokenServer& from) {
  TRY(store_origin(paths, member_name(server, url), from));
  TRY(change_json_file(auth_path(paths), [&](JsonObject& file) -> Result<> {
    file[member_name(server, url)] = {
        {"serverUrl", url},
        {"tokens", tokens},
        {"tokensExpireAt", expiry(tokens)},
        {"clientInformation",
         {{"client_id", from.client.id}, {"client_secret", to_json(from.client.secret)}}}};
    return {};
  }));
  return {};
}

Result<> forget_mcp_login(const AgentPaths& paths, const std::string& server, const std::string& url) {
  if (!has_mcp_login(paths, server, url)) return {};
  for (const std::string& path : {auth_path(paths), origins_path(paths)})
    TRY(change_json_file(path, [&](JsonObject& file) -> Result<> {
      file.erase(member_name(server, url));
      return {};
    }));
  return {};
}

}  // namespace corvid
