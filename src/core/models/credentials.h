// With which key a provider is asked: that of models.json, else of auth.json, else of the environment.
//
// Keys stay secret: put none, nor what a key command prints, into a log, an error or an answer.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "ai/provider.h"
#include "base/cancel.h"
#include "base/json.h"
#include "core/settings/paths.h"

namespace corvid {

std::string auth_json_path(const AgentPaths& paths);
/// Provider ids with their credentials; empty when the file is missing or damaged.
JsonObject load_credentials(const AgentPaths& paths);

/// Letters, digits and "_", not beginning with a digit.
bool is_env_var_name(std::string_view name);

/// The key that a configured text stands for: the output of a "!command", else the text with "$NAME"
/// and "${NAME}" filled in. Nothing when the command fails or a variable is unset. A command runs
/// once in the life of the process and is waited for, at most 10 seconds; one that was cancelled runs again.
std::optional<std::string> resolve_api_key_value(std::string_view text, const CancelToken& cancel);

struct ApiKey {
  std::string text;
  /// Goes out as "Authorization: Bearer", also to services that take keys in a header of their own.
  bool is_token = false;
  http::Headers headers = {};  // what the service wants to see beside it
  std::string advice = {};     // what a person can do when the service refuses it
};
/// Has a request go out with the key.
void use_api_key(StreamOptions& options, ApiKey key);

/// Whether the environment names a credential, even an empty one.
bool provider_has_env_credentials(std::string_view provider);
/// Whether it holds a key.
bool provider_has_env_key(std::string_view provider);

/// Whether a credential of auth.json is a login, with or without a key beside it.
bool is_account(const Json& credential);
/// Whether the service at this address can be asked with the token of a login. OpenAI's own can't: a ChatGPT
/// account is no key for it.
bool takes_account_tokens(std::string_view base_url);

/// The key that a provider has for its service at `base_url`, wherever it comes from. Reads the files anew.
std::optional<ApiKey> provider_api_key(const AgentPaths& paths, std::string_view provider,
                                       std::string_view base_url, const CancelToken& cancel);

/// Whether a credential of auth.json holds a key that resolves to nothing.
bool is_unresolved_api_key(const Json& credential, const CancelToken& cancel);

// Changes of auth.json keep all other credentials. A damaged file is an error that names it.
Result<> save_credential(const AgentPaths& paths, const std::string& provider, Json credential);
Result<> save_api_key(const AgentPaths& paths, const std::string& provider, const std::string& key);
Result<> remove_credential(const AgentPaths& paths, const std::string& provider);

}  // namespace corvid
