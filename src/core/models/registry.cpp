#include "core/models/registry.h"

#include <algorithm>
#include <set>

#include "ai/providers/http_provider.h"
#include "core/models/catalog.h"
#include "core/models/credentials.h"
#include "core/models/custom_providers.h"
#include "core/models/patterns.h"
#include "core/models/providers.h"
#include "core/models/stored_lists.h"
#include "core/settings/settings.h"

namespace corvid {

constexpr Field model_choice_fields[]{
    field<&ModelChoice::provider>("provider"),
    field<&ModelChoice::id>("modelId"),
};
constexpr FieldList ModelChoice::fields = model_choice_fields;

constexpr Field model_list_entry_fields[]{
    field<&ModelListEntry::id>("id"),
    field<&ModelListEntry::name>("name"),
    field<&ModelListEntry::provider>("provider"),
    field<&ModelListEntry::provider_name>("providerName"),
    field<&ModelListEntry::input>("input", Presence::skip_if_empty),
    field<&ModelListEntry::context_window>("contextWindow"),
};
constexpr FieldList ModelListEntry::fields = model_list_entry_fields;

constexpr Field model_store_fields[]{
    field<&ModelStore::names>("models"),
    field<&ModelStore::models>("modelList"),
    field<&ModelStore::default_model>("defaultModel", Presence::or_null),
    field<&ModelStore::default_thinking_level>("defaultThinkingLevel"),
    field<&ModelStore::saved_default_thinking_level>("savedDefaultThinkingLevel", Presence::or_null),
    field<&ModelStore::thinking_levels>("thinkingLevels"),
    field<&ModelStore::thinking_level_maps>("thinkingLevelMaps"),
    field<&ModelStore::thinking_level_pins>("thinkingLevelPins"),
    field<&ModelStore::is_scoped>("isScoped"),
};
constexpr FieldList ModelStore::fields = model_store_fields;

namespace {

using Models = std::vector<std::shared_ptr<const ModelDef>>;

bool is_blank(const std::optional<std::string>& text) {
  return !text || text->find_first_not_of(" \t\r\n") == std::string::npos;
}

// Keys aren't resolved for this: that can take seconds, and a person wants to see what is configured.
Models models_with_credential(const ModelMap& models, const JsonObject& credentials) {
  std::map<std::string_view, bool> providers;
  Models usable;
  for (const auto& [key, model] : models) {
    const auto [provider, is_new] = providers.try_emplace(model->provider);
    if (is_new)
      provider->second =
          credentials.contains(model->provider) || provider_has_env_credentials(model->provider);
    if (provider->second || !is_blank(model->api_key)) usable.push_back(model);
  }
  return usable;
}

ModelKeys keys_of(const Models& models) {
  ModelKeys keys;
  keys.reserve(models.size());
  for (const auto& model : models) keys.push_back(model_key(model->provider, model->id));
  return keys;
}

Models select_enabled(const Models& models, const Patterns& patterns) {
  const auto selected = apply_model_patterns(patterns, keys_of(models));
  Models enabled;
  std::ranges::copy_if(models, std::back_inserter(enabled), [&](const auto& model) {
    return selected.contains(model_key(model->provider, model->id));
  });
  return enabled;
}

// `spoken`: the keys of those whose protocol our own agent speaks.
std::optional<ModelChoice> choose_default(const Settings& settings, const ModelStore& store,
                                          const std::set<std::string>& spoken) {
  if (settings.default_provider && settings.default_model &&
      store.names.contains(fmt::format("{}:{}", *settings.default_provider, *settings.default_model)))
    return ModelChoice{*settings.default_provider, *settings.default_model};
  if (store.models.empty()) return std::nullopt;
  const auto first = std::ranges::find_if(store.models, [&](const ModelListEntry& model) {
    return spoken.contains(model_key(model.provider, model.id));
  });
  const ModelListEntry& chosen = first == store.models.end() ? store.models.front() : *first;
  return ModelChoice{chosen.provider, chosen.id};
}

ModelStore make_store(const Models& models, const Settings& settings,
                      const std::map<std::string, std::string>& custom_names) {
  ModelStore store;
  std::set<std::string> spoken;
  store.models.reserve(models.size());
  for (const auto& model : models) {
    const std::string key = fmt::format("{}:{}", model->provider, model->id);
    const auto custom_name = custom_names.find(model->provider);
    if (speaks_protocol(model->api))
      spoken.insert(model_key(model->provider, model->id));
    store.names[key] = model->name;
    store.thinking_levels[key] = thinking_levels(*model);
    if (!model->thinking_level_map.empty()) store.thinking_level_maps[key] = model->thinking_level_map;
    store.models.push_back({
        .id = model->id,
        .name = model->name,
        .provider = model->provider,
        .provider_name =
            custom_name == custom_names.end() ? provider_display_name(model->provider) : custom_name->second,
        .input = model->input,
        .context_window = model->context_window,
    });
  }
  std::ranges::stable_sort(store.models, {}, [](const ModelListEntry& entry) {
    return std::pair<std::string_view, std::string_view>(entry.provider, entry.name);
  });
  store.default_model = choose_default(settings, store, spoken);
  store.default_thinking_level = settings.default_thinking_level.value_or(usual_thinking_level);
  store.saved_default_thinking_level = settings.default_thinking_level;
  return store;
}

}  // namespace

ModelMap load_available_models(const AgentPaths& paths) {
  const JsonObject provider_entries = load_provider_entries(paths);
  ModelMap models = builtin_model_catalog();
  apply_stored_lists(models, load_stored_lists(paths), provider_entries);
  apply_custom_models(models, provider_entries);
  return models;
}

std::shared_ptr<const ModelDef> resolve_model_reference(const AgentPaths& paths, std::string_view provider,
                                                        std::string_view id) {
  const ModelMap models = load_available_models(paths);
  const auto model = models.find(model_key(provider, id));
  return model == models.end() ? nullptr : model->second;
}

std::optional<ApiKey> model_api_key(const AgentPaths& paths, std::string_view provider, std::string_view id,
                                    const CancelToken& cancel) {
  if (auto key = provider_api_key(paths, provider, cancel)) return key;
  const auto model = resolve_model_reference(paths, provider, id);
  auto own = model && model->api_key ? resolve_api_key_value(*model->api_key, cancel) : std::nullopt;
  return own ? std::optional(ApiKey{*std::move(own)}) : std::nullopt;
}

ModelStores load_model_stores(const AgentPaths& paths) {
  const Settings settings = load_settings(paths);
  const auto custom_names = custom_provider_names(load_provider_entries(paths));
  const Models usable = models_with_credential(load_available_models(paths), load_credentials(paths));

  ModelStores stores{.all = make_store(usable, settings, custom_names)};
  stores.enabled = stores.all;
  if (settings.enabled_models.empty()) return stores;
  const Models enabled = select_enabled(usable, settings.enabled_models);
  stores.enabled = make_store(enabled, settings, custom_names);
  stores.enabled.thinking_level_pins = pattern_thinking_levels(settings.enabled_models, keys_of(enabled));
  stores.enabled.is_scoped = true;
  return stores;
}

std::optional<ModelChoice> default_model(const AgentPaths& paths) {
  return load_model_stores(paths).enabled.default_model;
}

ProviderConnection provider_address(const AgentPaths& paths, std::string_view provider) {
  const JsonObject entries = load_provider_entries(paths);
  const Json* entry = entries.if_contains(provider);
  const auto api = entry ? string_member(*entry, "api") : std::nullopt;
  const auto base_url = entry ? string_member(*entry, "baseUrl") : std::nullopt;
  if (api && base_url) return {.api = std::string(*api), .base_url = resolve_base_url(*base_url)};

  ProviderConnection address;
  const ModelMap models = load_available_models(paths);
  for_each_model_of(models, provider, [&](auto model) {
    if (!address.base_url.empty()) return;
    address.api = model->second->api;
    address.base_url = resolve_base_url(model->second->base_url);
  });
  return address;
}

std::optional<ProviderConnection> provider_connection(const AgentPaths& paths, std::string_view provider,
                                                      const CancelToken& cancel) {
  auto key = provider_api_key(paths, provider, cancel);
  if (!key) return std::nullopt;
  ProviderConnection connection = provider_address(paths, provider);
  connection.key = std::move(key->text);
  connection.key_is_token = key->is_token;
  constexpr std::string_view with_list[] = {"openai-responses", "openai-completions", "anthropic-messages",
                                            "google-generative-ai"};
  if (connection.base_url.empty() || !std::ranges::count(with_list, std::string_view(connection.api)))
    return std::nullopt;
  return connection;
}

}  // namespace corvid
