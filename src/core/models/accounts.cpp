#include "core/models/accounts.h"

#include <algorithm>

#include "base/log.h"
#include "base/queue.h"
#include "base/task.h"
#include "base/text.h"
#include "base/time.h"
#include "base/turns.h"
#include "core/models/account_services.h"
#include "core/models/credentials.h"
#include "core/settings/json_file.h"

namespace corvid {
namespace {

using Text = std::optional<std::string>;

Result<Account> renew_anthropic_account(const std::string& refresh, const CancelToken& cancel) {
  const oauth::Tokens tokens = TRY(oauth::renew_token(anthropic_token_server(), refresh, cancel));
  Account account = make_anthropic_account(tokens);
  if (account.refresh.empty()) account.refresh = refresh;
  return account;
}

struct Renewal {
  std::string_view provider;
  Result<Account> (*renew)(const std::string& refresh, const CancelToken& cancel);
};
constexpr Renewal renewals[] = {{"anthropic", renew_anthropic_account},
                                {"github-copilot", make_copilot_account}};

Text text_of(const Json& account, std::string_view key) {
  const auto text = trim(string_member(account, key).value_or(""));
  return text.empty() ? std::nullopt : Text(text);
}

bool has_run_out(const Json& account) {
  constexpr int64_t on_its_way = 10'000;
  const Json* expires = find_member(account, "expires");
  return expires && expires->is_int64() && expires->get_int64() < now_ms() + on_its_way;
}

Json load_account(const AgentPaths& paths, std::string_view provider) {
  const JsonObject credentials = load_credentials(paths);
  const Json* account = credentials.if_contains(provider);
  return account ? *account : Json();
}

// The engine holds the file's lock while it renews a token: then this waits, and finds the new one.
Json load_settled_account(const AgentPaths& paths, std::string_view provider) {
  Json account;
  const auto take = [&](JsonObject& credentials) -> Result<> {
    if (const Json* found = credentials.if_contains(provider)) account = *found;
    return {};
  };
  const JsonChangeOptions patient{.lock = {.timeout = std::chrono::seconds(10)}};
  const auto read = change_json_file(auth_json_path(paths), take, patient);
  return read ? account : load_account(paths, provider);
}

// The engine renews tokens in the same file, and people sign in anew: only what was renewed is replaced.
void store_renewed(const AgentPaths& paths, std::string_view provider, const std::string& used,
                   const Account& renewed) {
  const auto stored = change_json_file(auth_json_path(paths), [&](JsonObject& credentials) -> Result<> {
    Json* account = credentials.if_contains(provider);
    if (!account || text_of(*account, "refresh") != used) return {};
    const Json changed = account_json(renewed);
    for (const auto& member : changed.get_object()) account->get_object()[member.key()] = member.value();
    return {};
  });
  if (!stored)
    log_warn("corvid_core::sign_in", "could not store a renewed token",
             {{"provider", provider}, {"error", stored.error().message}});
}

Text renew(const AgentPaths& paths, const Renewal& row) {
  static Turns turns;
  const CancelToken& none = CancelToken::none();
  const auto turn = turns.take(std::string(row.provider), none);
  const Json account = load_settled_account(paths, row.provider);
  const Text refresh = text_of(account, "refresh");
  if (!has_run_out(account) || !refresh) return text_of(account, "access");

  const auto renewed = row.renew(*refresh, none);
  if (renewed)
    store_renewed(paths, row.provider, *refresh, *renewed);
  else
    log_warn("corvid_core::sign_in", "could not renew a token",
             {{"provider", row.provider}, {"error", renewed.error().message}});
  // Somebody else may have been quicker, or the account is another one by now.
  const Json newest = load_settled_account(paths, row.provider);
  const bool unstored = renewed && text_of(newest, "refresh") == *refresh && has_run_out(newest);
  return unstored ? renewed->access : text_of(newest, "access");
}

}  // namespace

Json account_json(const Account& account) {
  return {{"type", "oauth"},
          {"refresh", account.refresh},
          {"access", account.access},
          {"expires", account.expires}};
}

oauth::TokenServer anthropic_token_server() {
  return {.endpoint = service_url(Service::anthropic_console, "/v1/oauth/token"),
          .client = {client_id(Service::anthropic_login)},
          .body = oauth::TokenServer::Body::json,
          .time_limit = std::chrono::seconds(30)};
}

Account make_anthropic_account(const oauth::Tokens& tokens) {
  constexpr int64_t usual_seconds = 3600, margin_ms = 300'000;  // for slow clocks and requests under way
  return {.refresh = tokens.refresh.value_or(""),
          .access = tokens.access,
          .expires =
              now_ms() + oauth::sane_seconds(tokens.expires_in.value_or(usual_seconds)) * 1000 - margin_ms};
}

// The account's token stays; what models are asked with is made from it and lasts half an hour.
Result<Account> make_copilot_account(const std::string& refresh, const CancelToken& cancel) {
  const oauth::Answer answer =
      TRY(oauth::ask({.url = service_url(Service::github_api, "/copilot_internal/v2/token"),
                      .headers = {{"Accept", "application/json"},
                                  {"User-Agent", "GitHubCopilotChat/0.35.0"},
                                  {"Editor-Version", "vscode/1.107.0"},
                                  {"Editor-Plugin-Version", "copilot-chat/0.35.0"},
                                  {"Copilot-Integration-Id", "vscode-chat"},
                                  {"Authorization", "Bearer " + refresh}},
                      .total_timeout = std::chrono::seconds(20)},
                     cancel));
  if (!answer.ok())
    return fail(answer.refused() ? ErrorKind::permission_denied : ErrorKind::other,
                "Copilot token exchange HTTP {}: {}", answer.status_text(), answer.excerpt());
  const Json json = parse_json(answer.text).value_or(nullptr);
  const std::string token = std::string(string_member(json, "token").value_or(""));
  if (token.empty()) return fail("Copilot token response has no token");
  const Json* expires_at = find_member(json, "expires_at");
  const int64_t seconds =
      expires_at && expires_at->is_int64() ? expires_at->get_int64() : now_ms() / 1000 + 3600;
  return Account{.refresh = refresh, .access = token, .expires = oauth::sane_seconds(seconds) * 1000};
}

std::optional<std::string> find_account_token(const AgentPaths& paths, const std::string& provider,
                                              const Json& account, const CancelToken& cancel) {
  const auto row = std::ranges::find(renewals, provider, &Renewal::provider);
  if (!has_run_out(account) || row == std::end(renewals) || !text_of(account, "refresh"))
    return text_of(account, "access");
  // Not bound to the request that needs it first: it serves others as well, and must not break off half-way.
  static auto* const tasks = new TaskGroup;  // may outlive main
  const OneShot<Text> token;
  const auto renews = [token, paths, row] { token.set(renew(paths, *row)); };
  if (!tasks->start("token renewal", renews)) renews();
  return token.wait(cancel).value_or(std::nullopt);
}

}  // namespace corvid
