// How each provider is signed in to, and the keys that are stored for them.
#include "base/text.h"
#include "core/models/catalog.h"
#include "core/models/credentials.h"
#include "core/models/custom_providers.h"
#include "core/models/providers.h"
#include "core/models/registry.h"
#include "http/body.h"
#include "http/query.h"
#include "server/engine/runtime.h"
#include "server/routes/routes.h"
#include "server/stream/event_stream.h"
#include "server/stream/login_source.h"

namespace corvid::server {
namespace {

using Counts = std::map<std::string, uint64_t, std::less<>>;

// Counts by the provider named in each model, not by the map's key. The result owns its strings,
// so it may outlive the models passed in, which callers hand over as temporaries.
Counts count_models(const ModelMap& models) {
  Counts counts;
  for (const auto& [key, model] : models) ++counts[model->provider];
  return counts;
}

// A provider without models is not in the map and counts as 0.
uint64_t count_of(const Counts& counts, std::string_view provider) {
  const auto count = counts.find(provider);
  return count == counts.end() ? 0 : count->second;
}

// Only a stored credential of type "oauth" counts as logged in. A stored API key leaves loggedIn
// false.
JsonObject sign_in_item(const ProviderInfo& provider, const JsonObject& credentials) {
  const Json* stored = credentials.if_contains(provider.id);
  return {{"id", provider.id},
          {"name", provider.sign_in_label},
          {"usesCallbackServer", false},
          {"loggedIn", stored && string_member(*stored, "type") == "oauth"},
          {"supportsApiKey", provider.accepts_api_key}};
}

// Borrows its texts, so it must not outlive the provider entry or the map key it was made from. It
// is built just for the call to key_item.
struct KeyProvider {
  std::string_view id;
  std::string_view name;
  uint64_t model_count;
  // Stays false for providers known only through their models.
  bool signs_in = false;
};

JsonObject key_item(const KeyProvider& provider, const JsonObject& credentials, const CancelToken& cancel) {
  const Json* stored = credentials.if_contains(provider.id);
  // The environment is asked only when nothing is stored, so a stored credential hides one from
  // the environment, even if it cannot be resolved.
  const bool environment = !stored && provider_has_env_credentials(provider.id);
  const bool signed_in = stored && string_member(*stored, "type") == "oauth";
  const bool unresolved = stored && is_unresolved_api_key(*stored, cancel);
  // A usable stored key or one from the environment gives configured true. A stored sign-in gives
  // false, as this entry is about keys, yet its source still reads "stored". A key that cannot be
  // resolved gives false and adds unresolved.
  JsonObject item{{"id", provider.id},
                  {"displayName", provider.name},
                  {"configured", (stored || environment) && !signed_in && !unresolved},
                  {"modelCount", provider.model_count},
                  {"supportsOAuth", provider.signs_in}};
  if (unresolved) item["unresolved"] = true;
  if (stored || environment) item["source"] = stored ? "stored" : "environment";
  return item;
}

// emplace keeps the name that is already there, so the order sets the precedence: the user's own
// names, then those of the known providers, and last the bare id for a provider met only in the
// counts.
std::map<std::string, std::string> provider_names(const Counts& counts, const JsonObject& own_providers) {
  std::map<std::string, std::string> names = custom_provider_names(own_providers);
  for (const ProviderInfo& provider : known_providers()) names.emplace(provider.id, provider.display_name);
  for (const auto& [provider, count] : counts) names.emplace(provider, provider);
  return names;
}

struct ProvidersQuery {
  // Only its presence matters, so "missingForSignIn=0" asks for the answer just as "=1" does.
  std::optional<std::string> missing_for_sign_in;  // tells that, too
  static const FieldList fields;
};
constexpr Field providers_query_fields[]{field<&ProvidersQuery::missing_for_sign_in>("missingForSignIn")};
constexpr FieldList ProvidersQuery::fields = providers_query_fields;

http::Response list_auth_providers(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<ProvidersQuery>(request));
  // Credentials, own entries and counts are read once here, so all items of one answer are built
  // from the same data.
  const JsonObject credentials = load_credentials(state.paths);
  const JsonObject own_providers = load_provider_entries(state.paths);
  const Counts counts = count_models(load_available_models(state.paths));
  const Counts built_in_counts = count_models(builtin_model_catalog());

  const bool has_helper = find_sign_in_helper().has_value();
  JsonArray sign_ins, keys;
  JsonObject missing;
  for (const ProviderInfo& provider : known_providers()) {
    const bool signs_in = !provider.sign_in_label.empty();
    if (signs_in) {
      sign_ins.push_back(sign_in_item(provider, credentials));
      // An empty text means nothing is missing, and the provider gets no entry. This is gathered
      // for every request but sent only when asked for.
      const std::string_view what = missing_for_sign_in(provider.id, has_helper);
      if (!what.empty()) missing[provider.id] = what;
    }
    const Json* own = own_providers.if_contains(provider.id);
    // A provider whose own entry already brings an apiKey is left out of the key list, unless a
    // credential is stored for it as well. Then it must be listed so that the stored one can be
    // seen.
    const bool has_own_key = own && find_member(*own, "apiKey") && !credentials.contains(provider.id);
    if (!provider.accepts_api_key || has_own_key) continue;
    // Takes the larger count, so a provider with 0 available models and 12 built-in ones shows 12.
    const uint64_t count = std::max(count_of(counts, provider.id), count_of(built_in_counts, provider.id));
    keys.push_back(
        key_item({provider.id, provider.display_name, count, signs_in}, credentials, request.gone));
  }
  // Adds providers that appear only through their models, with the id serving as name too. Those
  // in the known table were dealt with above, and those with an entry of their own are left out.
  for (const auto& [provider, count] : counts)
    if (!find_provider_info(provider) && !own_providers.contains(provider))
      keys.push_back(key_item({provider, provider, count}, credentials, request.gone));
  // The same list goes out under two names, so it is copied here, not moved.
  JsonObject answer{{"providers", sign_ins},
                    {"oauthProviders", sign_ins},
                    {"apiKeyProviders", std::move(keys)},
                    {"providerNames", to_json(provider_names(counts, own_providers))}};
  if (query.missing_for_sign_in) answer["missingForSignIn"] = std::move(missing);
  return json_response(std::move(answer));
}

struct ApiKeyBody {
  std::optional<std::string> api_key;
  std::optional<std::string> key;
  static const FieldList fields;
};
constexpr Field api_key_body_fields[]{field<&ApiKeyBody::api_key>("apiKey"), field<&ApiKeyBody::key>("key")};
constexpr FieldList ApiKeyBody::fields = api_key_body_fields;

// The model lists are dropped only after the change succeeded, since a failed one leaves them as
// they were.
http::Response answer_change(AppState& state, const Result<>& changed) {
  if (!changed) return internal_error_response(changed.error());
  state.model_lists.invalidate();
  return json_response({{"ok", true}});
}

http::Response set_provider_api_key(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<ApiKeyBody>(request));
  // Goes by presence, not content: with apiKey " " and key "k" the blank one is taken and then
  // refused. Trimming serves the check alone, and the key is passed on with any spaces around it.
  const std::string key = body.api_key ? *body.api_key : body.key.value_or("");
  if (trim(key).empty()) return json_error_response(400, "apiKey is required");
  return answer_change(state, save_api_key(state.paths, request.parameters[0], key));
}

// Nobody can come back to this one, so it ends with its client.
http::Response open_sign_in(AppState& state, http::Request& request) {
  const std::string& provider = request.parameters[0];
  auto source = new_login_source(state, provider);
  // A source that cannot be made answers with the status and message of its own error, before any
  // stream is opened.
  if (!source) return json_error_response(source.error().status, source.error().message);
  return stream_source(state, request, *std::move(source),
                       {.kind = EventStreamKind::auth, .target = provider});
}

struct LoginPostBody {
  std::optional<std::string> token;
  std::optional<std::string> code;
  static const FieldList fields;
};
constexpr Field login_post_body_fields[]{field<&LoginPostBody::token>("token"),
                                         field<&LoginPostBody::code>("code")};
constexpr FieldList LoginPostBody::fields = login_post_body_fields;

http::Response answer_sign_in(AppState& state, http::Request& request) {
  const auto body = TRY_OR_ANSWER(http::read_body<LoginPostBody>(request));
  // Only missing members are refused here. An empty token or code goes on to be judged like any
  // other answer.
  if (!body.token || !body.code) return json_error_response(400, "token and code required");
  using enum SignInQuestions::Outcome;
  // The token alone picks the waiting question. An unknown one gives 404, one that was used or
  // came too late gives 400, and only taken leads on to the success answer below.
  switch (state.sign_in_questions.answer(*body.token, *body.code)) {
    case unknown:
      return json_error_response(404, "No pending login for token");
    case answered_before:
      return json_error_response(400, "Login token was already used");
    case too_late:
      return json_error_response(400, "Login flow has ended");
    case taken:
      break;
  }
  return json_response({{"ok", true}, {"provider", request.parameters[0]}});
}

// Serves both logging out and deleting a key, as either way the one credential stored for the
// provider goes. Removing what is not there succeeds too.
http::Response remove_provider_credential(AppState& state, http::Request& request) {
  return answer_change(state, remove_credential(state.paths, request.parameters[0]));
}

constexpr Route rows[] = {
    {"GET", "/api/auth/providers", list_auth_providers},
    {"GET", "/api/auth/login/{provider}", open_sign_in},
    {"POST", "/api/auth/login/{provider}", answer_sign_in},
    {"POST", "/api/auth/logout/{provider}", remove_provider_credential},
    {"POST", "/api/auth/api-key/{provider}", set_provider_api_key},
    {"DELETE", "/api/auth/api-key/{provider}", remove_provider_credential},
};

}  // namespace

const std::span<const Route> provider_login_routes = rows;

}  // namespace corvid::server
