#include "core/models/credentials.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "base/guarded.h"
#include "base/text.h"
#include "core/models/custom_providers.h"
#include "core/models/providers.h"
#include "core/settings/json_file.h"
#include "os/env_text.h"
#include "os/path.h"
#include "os/process.h"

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

Key run_key_command(const std::string& command) {
  Environment environment = scrub_child_env(current_environment());
  environment["LC_ALL"] = "C";
  const auto ran =
      run_process({.program = "/bin/sh", .arguments = {"-c", command}, .environment = std::move(environment)},
                  {.timeout = std::chrono::seconds(10), .output = 1 << 20, .errors = 0}, CancelToken::none());
  if (!ran || ran->exit_code != 0 || ran->truncated) return std::nullopt;
  const std::string output = to_utf8(ran->output);
  const auto key = trim(output);
  return key.empty() ? std::nullopt : Key(key);
}

Key key_of_command(const std::string& command) {
  struct Run {
    std::once_flag once;
    Key key;
  };
  static Guarded<std::unordered_map<std::string, std::shared_ptr<Run>>> runs;
  const std::shared_ptr<Run> run = runs.with([&](auto& all) {
    std::shared_ptr<Run>& known = all[command];
    if (!known) known = std::make_shared<Run>();
    return known;
  });
  std::call_once(run->once, [&] { run->key = run_key_command(command); });
  return run->key;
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
Key env_api_key(std::string_view provider) {
  const ProviderInfo* info = find_provider_info(provider);
  if (!info) return std::nullopt;
  for (const char* variable : info->key_variables)
    if (const auto value = variable ? env_text(variable) : std::nullopt) {
      const auto key = trim(*value);
      return key.empty() ? std::nullopt : Key(key);
    }
  return std::nullopt;
}

Key stored_or_env_api_key(const AgentPaths& paths, std::string_view provider) {
  const JsonObject credentials = load_credentials(paths);
  if (const Json* credential = credentials.if_contains(provider)) {
    if (string_member(*credential, "type") == "oauth")
      if (const Key access = trimmed_member(*credential, "access")) return access;
    if (const Key text = trimmed_member(*credential, "key"))
      if (const Key key = resolve_api_key_value(*text)) return key;
  }
  return env_api_key(provider);
}

Result<> change_credentials(const AgentPaths& paths, const std::function<void(JsonObject&)>& change) {
  TRY(change_json_file(auth_json_path(paths), [&](JsonObject& credentials) -> Result<> {
    change(credentials);
    return {};
  }));
  return {};
}

}  // namespace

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

std::optional<std::string> resolve_api_key_value(std::string_view text) {
  text = trim(text);
  if (text.starts_with('!')) return key_of_command(std::string(text.substr(1)));
  return fill_in_variables(text);
}

bool provider_has_env_credentials(std::string_view provider) {
  const auto is_set = [](const char* variable) { return variable && std::getenv(variable); };
  const ProviderInfo* info = find_provider_info(provider);
  return (info && std::ranges::any_of(info->key_variables, is_set)) ||
         (provider == "amazon-bedrock" && std::ranges::any_of(aws_variables, is_set));
}

std::optional<std::string> provider_api_key(const AgentPaths& paths, std::string_view provider) {
  const JsonObject providers = load_provider_entries(paths);
  if (const Json* entry = providers.if_contains(provider))
    if (const auto text = string_member(*entry, "apiKey"))
      if (const Key key = resolve_api_key_value(*text)) return key;
  return stored_or_env_api_key(paths, provider);
}

bool is_unresolved_api_key(const Json& credential) {
  const auto text = string_member(credential, "key");
  return string_member(credential, "type") == "api_key" && text && !resolve_api_key_value(*text);
}

Result<> save_api_key(const AgentPaths& paths, const std::string& provider, const std::string& key) {
  return change_credentials(
      paths, [&](JsonObject& credentials) { credentials[provider] = {{"type", "api_key"}, {"key", key}}; });
}

Result<> remove_credential(const AgentPaths& paths, const std::string& provider) {
  return change_credentials(paths, [&](JsonObject& credentials) { credentials.erase(provider); });
}

}  // namespace corvid
