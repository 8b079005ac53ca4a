#include "core/models/credentials.h"

#include <algorithm>
#include <cstdlib>
#include <unordered_map>

#include "ai/providers/endpoint.h"
#include "base/guarded.h"
#include "base/text.h"
#include "base/turns.h"
#include "core/models/accounts.h"
#include "core/models/custom_providers.h"
#include "core/models/providers.h"
#include "core/settings/json_file.h"
#include "os/env_text.h"
#include "os/file.h"
#include "os/path.h"
#include "os/process.h"
#include "os/search_path.h"

namespace corvid {
namespace {

using Key = std::optional<std::string>;

constexpr const char* aws_variables[] = {
    "AWS_PROFILE",
    "AWS_ACCESS_KEY_ID",
    "AWS_BEARER_TOKEN_BEDROCK",
    "AWS_CONTAINER_CREDENTIALS_RELATIVE_URI",
    "AWS_CONTAINER_CREDENTIALS_FULL_URI",
    "AWS_WEB_IDENTITY_TOKEN_FILE",
};

Key run_key_command(const std::string& command, const CancelToken& cancel) {
  Environment environment = scrub_child_env(current_environment());
  environment["LC_ALL"] = "C";
  // We may have been started in anybody's project, where "python -m keyring" would run a file of that name.
  const std::string home = home_dir().value_or("/");
  const auto ran = run_process({.program = "/bin/sh",
                                .arguments = {"-c", command},
                                .directory = is_folder(home) ? home : "/",
                                .environment = std::move(environment)},
                               {.timeout = std::chrono::seconds(10), .output = 1 << 20, .errors = 0}, cancel);
  if (!ran || ran->exit_code != 0 || ran->truncated) return std::nullopt;
  const std::string output = to_utf8(ran->output);
  const auto key = trim(output);
  return key.empty() ? std::nullopt : Key(key);
}

Key key_of_command(const std::string& command, const CancelToken& cancel) {
  static Turns turns;
  static Guarded<std::unordered_map<std::string, Key>> known;
  const auto turn = turns.take(command, cancel);  // whoever else wants it waits for the same run
  if (!turn) return std::nullopt;
  const auto before = known.with([&](const auto& keys) {
    const auto key = keys.find(command);
    return key == keys.end() ? std::nullopt : std::optional<Key>(key->second);
  });
  if (before) return *before;
  await_search_path(cancel);
  const bool finds_all = is_search_path_whole();
  Key key = run_key_command(command, cancel);
  if (key || (finds_all && !cancel.cancelled())) known.with([&](auto& keys) { keys[command] = key; });
  return key;
}

bool is_name_character(char c) {
  return c == '_' || (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

struct Reference {
  size_t size;       // in the text, from its "$" on
  std::string name;  // of a variable; empty: `size` characters stand for `text`
  std::string_view text;
};

// What the "$" at the start of the text begins.
Reference read_reference(std::string_view text) {
  if (text.starts_with("$$") || text.starts_with("$!")) return {2, "", text.substr(1, 1)};
  if (text.starts_with("${")) {
    const size_t close = text.find('}');
    if (close == std::string_view::npos) return {1, "", "$"};
    const auto name = text.substr(2, close - 2);
    if (is_env_var_name(name)) return {close + 1, std::string(name), ""};
    return {close + 1, "", text.substr(0, close + 1)};
  }
  const auto rest = text.substr(1);
  const auto name = rest.substr(0, std::ranges::find_if_not(rest, is_name_character) - rest.begin());
  if (is_env_var_name(name)) return {name.size() + 1, std::string(name), ""};
  return {1, "", "$"};
}

Key fill_in_variables(std::string_view text) {
  std::string filled;
  while (!text.empty()) {
    const size_t plain = std::min(text.find('$'), text.size());
    filled += text.substr(0, plain);
    text.remove_prefix(plain);
    if (text.empty()) break;
    const Reference reference = read_reference(text);
    if (reference.name.empty()) {
      filled += reference.text;
    } else {
      const auto value = env_text(reference.name.c_str());
      if (!value) return std::nullopt;
      filled += *value;
    }
    text.remove_prefix(reference.size);
  }
  return filled;
}

Key trimmed_member(const Json& credential, std::string_view key) {
  const auto text = trim(string_member(credential, key).value_or(""));
  return text.empty() ? std::nullopt : Key(text);
}

// An empty variable says that there is no key, whatever later ones hold.
std::optional<ApiKey> env_api_key(std::string_view provider) {
  const ProviderInfo* info = find_provider_info(provider);
  if (!info) return std::nullopt;
  for (const char* variable : info->key_variables)
    if (const auto value = variable ? env_text(variable) : std::nullopt) {
      const auto key = trim(*value);
      if (key.empty()) return std::nullopt;
      return ApiKey{std::string(key), std::string_view(variable).ends_with("_TOKEN")};
    }
  return std::nullopt;
}

ApiKey account_key(std::string_view provider, std::string token) {
  ApiKey key{.text = std::move(token),
             .is_token = true,
             .advice = fmt::format("The login to {} has run out: sign in again in Settings › Models.",
                                   provider_display_name(provider))};
  if (provider == "github-copilot")
    key.headers = {{"Editor-Version", "vscode/1.107.0"},
                   {"Editor-Plugin-Version", "copilot-chat/0.35.0"},
                   {"Copilot-Integration-Id", "vscode-chat"}};
  return key;
}

std::optional<ApiKey> stored_api_key(const AgentPaths& paths, std::string_view provider,
                                     std::string_view base_url, const CancelToken& cancel) {
  const JsonObject credentials = load_credentials(paths);
  const Json* credential = credentials.if_contains(provider);
  if (!credential) return std::nullopt;
  if (is_account(*credential) && takes_account_tokens(base_url))
    if (auto token = find_account_token(paths, std::string(provider), *credential, cancel))
      return account_key(provider, *std::move(token));
  const Key text = trimmed_member(*credential, "key");
  const Key key = text ? resolve_api_key_value(*text, cancel) : std::nullopt;
  return key ? std::optional(ApiKey{*key}) : std::nullopt;
}

Result<> change_credentials(const AgentPaths& paths, const std::function<void(JsonObject&)>& change) {
  const auto apply = [&](JsonObject& credentials) -> Result<> {
    change(credentials);
    return {};
  };
  TRY(change_json_file(auth_json_path(paths), apply, {.create = true}));
  return {};
}

}  // namespace

void use_api_key(StreamOptions& options, ApiKey key) {
  options.api_key = std::move(key.text);
  options.api_key_is_token = key.is_token;
  options.refusal_advice = std::move(key.advice);
  for (const auto& [name, value] : key.headers) options.headers.set(name, value);
}

std::string auth_json_path(const AgentPaths& paths) {
  return join_path(paths.agent_dir, "auth.json");
}

JsonObject load_credentials(const AgentPaths& paths) {
  auto file = read_json_object_file(auth_json_path(paths));
  return file && file->is_object() ? std::move(file->get_object()) : JsonObject();
}

bool is_env_var_name(std::string_view name) {
  return !name.empty() && !(name[0] >= '0' && name[0] <= '9') && std::ranges::all_of(name, is_name_character);
}

std::optional<std::string> resolve_api_key_value(std::string_view text, const CancelToken& cancel) {
  text = trim(text);
  if (text.starts_with('!')) return key_of_command(std::string(text.substr(1)), cancel);
  return fill_in_variables(text);
}

bool provider_has_env_credentials(std::string_view provider) {
  const auto is_set = [](const char* variable) { return variable && std::getenv(variable); };
  const ProviderInfo* info = find_provider_info(provider);
  return (info && std::ranges::any_of(info->key_variables, is_set)) ||
         (provider == "amazon-bedrock" && std::ranges::any_of(aws_variables, is_set));
}

bool provider_has_env_key(std::string_view provider) {
  return env_api_key(provider).has_value();
}

bool is_account(const Json& credential) {
  return string_member(credential, "type") == "oauth";
}

bool takes_account_tokens(std::string_view base_url) {
  return maker_at(base_url) != Maker::openai;
}

std::optional<ApiKey> provider_api_key(const AgentPaths& paths, std::string_view provider,
                                       std::string_view base_url, const CancelToken& cancel) {
  const JsonObject providers = load_provider_entries(paths);
  if (const Json* entry = providers.if_contains(provider))
    if (const auto text = string_member(*entry, "apiKey"))
      if (const Key key = resolve_api_key_value(*text, cancel)) return ApiKey{*key};
  if (auto key = stored_api_key(paths, provider, base_url, cancel)) return key;
  return env_api_key(provider);
}

bool is_unresolved_api_key(const Json& credential, const CancelToken& cancel) {
  const auto text = string_member(credential, "key");
  return string_member(credential, "type") == "api_key" && text && !resolve_api_key_value(*text, cancel);
}

Result<> save_credential(const AgentPaths& paths, const std::string& provider, Json credential) {
  return change_credentials(paths,
                            [&](JsonObject& credentials) { credentials[provider] = std::move(credential); });
}

Result<> save_api_key(const AgentPaths& paths, const std::string& provider, const std::string& key) {
  return save_credential(paths, provider, {{"type", "api_key"}, {"key", key}});
}

Result<> remove_credential(const AgentPaths& paths, const std::string& provider) {
  return change_credentials(paths, [&](JsonObject& credentials) { credentials.erase(provider); });
}

}  // namespace corvid
