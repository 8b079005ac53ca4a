#include "core/sign_in/renewal.h"

#include <algorithm>

#include "base/log.h"
#include "base/queue.h"
#include "base/task.h"
#include "base/text.h"
#include "base/time.h"
#include "base/turns.h"
#include "core/models/credentials.h"
#include "core/settings/json_file.h"
#include "core/sign_in/flows.h"

namespace corvid {
namespace {

using Token = std::optional<std::string>;

struct Renewal {
  std::string_view provider;
  Result<Account> (*renew)(const std::string& refresh, const CancelToken& cancel);
};
constexpr Renewal renewals[] = {{"anthropic", renew_code_account}, {"github-copilot", renew_device_account}};

Token text_of(const Json& account, std::string_view key) {
  const auto text = trim(string_member(account, key).value_or(""));
  return text.empty() ? std::nullopt : Token(text);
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

// The engine renews tokens in the same file, and people sign in anew: only what was renewed is replaced.
void store_renewed(const AgentPaths& paths, std::string_view provider, const std::string& used,
                   const Account& renewed) {
  const auto stored = change_json_file(auth_json_path(paths), [&](JsonObject& credentials) -> Result<> {
    Json* account = credentials.if_contains(provider);
    if (!account || text_of(*account, "refresh") != used) return {};
    JsonObject& members = account->get_object();
    for (const auto& member : account_json(renewed).get_object()) members[member.key()] = member.value();
    return {};
  });
  if (!stored)
    log_warn("corvid_core::sign_in", "could not store a renewed token",
             {{"provider", provider}, {"error", stored.error().message}});
}

Token renew(const AgentPaths& paths, const Renewal& row) {
  static Turns turns;
  const CancelToken& none = CancelToken::none();
  const auto turn = turns.take(std::string(row.provider), none);
  const Json account = load_account(paths, row.provider);
  const Token refresh = text_of(account, "refresh");
  if (!has_run_out(account) || !refresh) return text_of(account, "access");

  const auto renewed = row.renew(*refresh, none);
  if (renewed)
    store_renewed(paths, row.provider, *refresh, *renewed);
  else
    log_warn("corvid_core::sign_in", "could not renew a token",
             {{"provider", row.provider}, {"error", renewed.error().message}});
  // Somebody else may have been quicker, or the account is another one by now.
  const Json newest = load_account(paths, row.provider);
  const bool unstored = renewed && text_of(newest, "refresh") == *refresh && has_run_out(newest);
  return unstored ? renewed->access : text_of(newest, "access");
}

}  // namespace

std::optional<std::string> find_account_token(const AgentPaths& paths, const std::string& provider,
                                              const Json& account, const CancelToken& cancel) {
  const auto row = std::ranges::find(renewals, provider, &Renewal::provider);
  if (!has_run_out(account) || row == std::end(renewals) || !text_of(account, "refresh"))
    return text_of(account, "access");
  // Not bound to the request that needs it first: it serves others as well, and must not break off half-way.
  static auto* const tasks = new TaskGroup;  // may outlive main
  const OneShot<Token> token;
  tasks->start("token renewal", [token, paths, row] { token.set(renew(paths, *row)); });
  return token.wait(cancel).value_or(std::nullopt);
}

}  // namespace corvid
