/*
 * Builds the map of known models, narrows it to those with a credential, and turns the result into
 * the lists and defaults that a person sees. load_model_stores runs make_store over the usable
 * models and, if the settings enable only some, again over those. make_store fills and sorts its
 * list first, because the choice of a default reads it. The functions that serve a request or a
 * connection start from the paths and load what they need on each call; nothing is kept here in
 * between.
 */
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

// The id is written as "modelId" here, but as "id" in a ModelListEntry.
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

constexpr Field own_agent_models_fields[]{
    field<&OwnAgentModels::out_of_reach>("outOfReach", Presence::skip_if_empty),
    field<&OwnAgentModels::is_open>("isOpen", Presence::skip_if_empty),
    field<&OwnAgentModels::begins_with>("beginsWith"),
};
constexpr FieldList OwnAgentModels::fields = own_agent_models_fields;

// Mind the names: `names` is written as "models", and `models` as "modelList".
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
    field<&ModelStore::own_agent>("ownAgent"),
};
constexpr FieldList ModelStore::fields = model_store_fields;

namespace {

using Models = std::vector<std::shared_ptr<const ModelDef>>;

// Absent, empty and whitespace-only text all count as blank.
bool is_blank(const std::optional<std::string>& text) {
  return !text || text->find_first_not_of(" \t\r\n") == std::string::npos;
}

// Keys aren't resolved for this: that can take seconds, and a person wants to see what is configured.
Models models_with_credential(const ModelMap& models, const JsonObject& credentials) {
  // Remembers the answer for each provider, so that the environment is asked once and not for
  // every model. The keys are views into the models, which outlive this map.
  std::map<std::string_view, bool> providers;
  Models usable;
  for (const auto& [key, model] : models) {
    const auto [provider, is_new] = providers.try_emplace(model->provider);
    if (is_new)
      provider->second =
          credentials.contains(model->provider) || provider_has_env_credentials(model->provider);
    // A key of its own makes just that model usable, not the others of its provider.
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

// Keeps the order of `models`, not that of the patterns.
Models select_enabled(const Models& models, const Patterns& patterns) {
  const auto selected = apply_model_patterns(patterns, keys_of(models));
  Models enabled;
  std::ranges::copy_if(models, std::back_inserter(enabled), [&](const auto& model) {
    return selected.contains(model_key(model->provider, model->id));
  });
  return enabled;
}

// Not interchangeable with model_key: the maps of a ModelStore use this form, except for the pins,
// while patterns and `spoken` go by model_key.
std::string list_key(std::string_view provider, std::string_view id) {
  return fmt::format("{}:{}", provider, id);
}

// Half a setting, a provider without a model or the reverse, counts as none. So does a model that
// the store doesn't list, which is why `names` must be filled before this is called.
std::optional<ModelChoice> named_by(const Settings& settings, const ModelStore& store) {
  if (!settings.default_provider || !settings.default_model) return std::nullopt;
  const ModelChoice choice{*settings.default_provider, *settings.default_model};
  return store.names.contains(list_key(choice.provider, choice.id)) ? std::optional(choice) : std::nullopt;
}

// `spoken`: the keys of those that name a protocol of ours.
std::optional<ModelChoice> choose_default(const Settings& settings, const ModelStore& store,
                                          const std::set<std::string>& spoken) {
  // The settings come first, then the first listed model with a protocol of ours, then simply the
  // first listed.
  if (auto named = named_by(settings, store)) return named;
  if (store.models.empty()) return std::nullopt;
  const auto first = std::ranges::find_if(store.models, [&](const ModelListEntry& model) {
    return spoken.contains(model_key(model.provider, model.id));
  });
  const ModelListEntry& chosen = first == store.models.end() ? store.models.front() : *first;
  return ModelChoice{chosen.provider, chosen.id};
}

/// How near a model is to the one that its provider's users would choose: where a newer list has that no
/// more, a relative takes its place. 0 for strangers.
size_t closeness(const ModelListEntry& model) {
  // Twice the length of the common beginning, plus 1 for the very same id. If "m-4.5" is wanted,
  // "m-4.5" gets 11, "m-4.5-x" gets 10, "m-4" gets 6 and "z" gets 0. The extra 1 lets the exact id
  // win over longer ones that begin with it.
  const std::string_view wanted = first_model_of(model.provider);
  const size_t common = std::ranges::mismatch(wanted, model.id).in1 - wanted.begin();
  return 2 * common + (common > 0 && wanted == model.id);
}

// Takes the closest model of the first provider that has any relative of its wanted model in
// reach. Without such a provider, it is the first model in reach, and nothing if there is none.
std::optional<ModelChoice> choose_first(const ModelStore& store,
                                        const std::map<std::string, Obstacle>& out_of_reach) {
  const ModelListEntry* chosen = nullptr;
  size_t closest = 0;
  for (const ModelListEntry& model : store.models) {
    if (out_of_reach.contains(list_key(model.provider, model.id))) continue;
    // Relies on the list being sorted by provider: once a relative is found, the next provider
    // ends the search. `chosen` can't be null here, because `closest` only rises above 0 together
    // with a choice.
    if (closest > 0 && model.provider != chosen->provider) break;
    const size_t close = closeness(model);
    // Of several as near, the last is the newest, as their names go.
    if (!chosen || (close > 0 && close >= closest)) chosen = &model;
    closest = std::max(closest, close);
  }
  return chosen ? std::optional(ModelChoice{chosen->provider, chosen->id}) : std::nullopt;
}

// The store must already have its names and its sorted models. Gives nothing when there is nothing
// to tell: the settings name a listed model and no model is out of reach, or there are no models.
std::optional<OwnAgentModels> find_own_agent_models(const Models& models, const ModelStore& store,
                                                    const Settings& settings, const JsonObject& credentials) {
  OwnAgentModels own;
  for (const auto& model : models)
    if (const auto obstacle = find_obstacle(*model, credentials))
      own.out_of_reach.emplace(list_key(model->provider, model->id), *obstacle);
  const auto named = named_by(settings, store);
  own.is_open = !named && !models.empty();
  // A named model that is in reach needs no substitute, so begins_with stays empty.
  if (!named || own.out_of_reach.contains(list_key(named->provider, named->id)))
    own.begins_with = choose_first(store, own.out_of_reach);
  // Still empty means that no model is in reach, so the choice is made again with none excluded.
  // If the settings do name a model, it stays empty.
  if (!named && !own.begins_with) own.begins_with = choose_first(store, {});  // in the external engine
  return own.is_open || !own.out_of_reach.empty() ? std::optional(std::move(own)) : std::nullopt;
}

// The order of steps matters: names and models are filled, then sorted, and only then are the
// default and the own agent's choices made from them.
ModelStore make_store(const Models& models, const Settings& settings, const JsonObject& credentials,
                      const std::map<std::string, std::string>& custom_names) {
  ModelStore store;
  std::set<std::string> spoken;
  store.models.reserve(models.size());
  for (const auto& model : models) {
    const std::string key = list_key(model->provider, model->id);
    // A name that the user gave to a provider wins over the built-in one.
    const auto custom_name = custom_names.find(model->provider);
    if (speaks_protocol(model->api)) spoken.insert(model_key(model->provider, model->id));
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
  // The views compared point into the entries themselves, so nothing is copied. Entries with equal
  // provider and name keep the order they came in.
  std::ranges::stable_sort(store.models, {}, [](const ModelListEntry& entry) {
    return std::pair<std::string_view, std::string_view>(entry.provider, entry.name);
  });
  store.default_model = choose_default(settings, store, spoken);
  // This one always has a value, while the saved level stays empty if the settings have none, so
  // the two cases can be told apart.
  store.default_thinking_level = settings.default_thinking_level.value_or(usual_thinking_level);
  store.saved_default_thinking_level = settings.default_thinking_level;
  store.own_agent = find_own_agent_models(models, store, settings, credentials);
  return store;
}

}  // namespace

// Each step changes the map that the one before it left: built-in models, then stored lists, then
// the user's own entries.
ModelMap load_available_models(const AgentPaths& paths) {
  const JsonObject provider_entries = load_provider_entries(paths);
  ModelMap models = builtin_model_catalog();
  apply_stored_lists(models, load_stored_lists(paths), provider_entries);
  apply_custom_models(models, provider_entries);
  return models;
}

// The map is gone on return, but the shared pointer keeps the definition alive.
std::shared_ptr<const ModelDef> resolve_model_reference(const AgentPaths& paths, std::string_view provider,
                                                        std::string_view id) {
  const ModelMap models = load_available_models(paths);
  const auto model = models.find(model_key(provider, id));
  return model == models.end() ? nullptr : model->second;
}

std::optional<ApiKey> model_api_key(const AgentPaths& paths, const Model& model, const CancelToken& cancel) {
  // The models are loaded only if the provider has no key, which spares that work in the usual
  // case.
  if (auto key = provider_api_key(paths, model.provider, model.base_url, cancel)) return key;
  const auto definition = resolve_model_reference(paths, model.provider, model.id);
  auto own =
      definition && definition->api_key ? resolve_api_key_value(*definition->api_key, cancel) : std::nullopt;
  return own ? std::optional(ApiKey{*std::move(own)}) : std::nullopt;
}

ModelStores load_model_stores(const AgentPaths& paths) {
  const Settings settings = load_settings(paths);
  const auto custom_names = custom_provider_names(load_provider_entries(paths));
  const JsonObject credentials = load_credentials(paths);
  const Models usable = models_with_credential(load_available_models(paths), credentials);

  ModelStores stores{.all = make_store(usable, settings, credentials, custom_names)};
  // Without patterns both stores are the same and is_scoped stays false.
  stores.enabled = stores.all;
  if (settings.enabled_models.empty()) return stores;
  const Models enabled = select_enabled(usable, settings.enabled_models);
  // Made anew rather than filtered, so that the defaults are chosen among the enabled models
  // alone: a default that the settings name but the patterns leave out no longer counts.
  stores.enabled = make_store(enabled, settings, credentials, custom_names);
  stores.enabled.thinking_level_pins = pattern_thinking_levels(settings.enabled_models, keys_of(enabled));
  stores.enabled.is_scoped = true;
  return stores;
}

// Replaces the preselected model only if it is out of reach and there is another to begin with.
// Otherwise it is returned as it is, even when out of reach.
std::optional<ModelChoice> default_model(const AgentPaths& paths) {
  const ModelStore store = load_model_stores(paths).enabled;
  const auto& usual = store.default_model;
  const auto& own = store.own_agent;
  const bool is_out_of_reach =
      usual && own && own->out_of_reach.contains(list_key(usual->provider, usual->id));
  return is_out_of_reach && own->begins_with ? own->begins_with : usual;
}

ProviderConnection provider_address(const AgentPaths& paths, std::string_view provider) {
  const JsonObject entries = load_provider_entries(paths);
  const Json* entry = entries.if_contains(provider);
  const auto api = entry ? string_member(*entry, "api") : std::nullopt;
  const auto base_url = entry ? string_member(*entry, "baseUrl") : std::nullopt;
  // An entry with both members settles it without loading the models.
  if (api && base_url) return {.api = std::string(*api), .base_url = resolve_base_url(*base_url)};

  ProviderConnection address;
  const ModelMap models = load_available_models(paths);
  for_each_model_of(models, provider, [&](auto model) {
    // The callback can't end the loop, so it skips the rest once an address is found. A model
    // without an address is passed over, and the next one overwrites its api.
    if (!address.base_url.empty()) return;
    address.api = model->second->api;
    address.base_url = resolve_base_url(model->second->base_url);
  });
  // The entry's own address is the last resort, for when no model gave one.
  if (base_url && address.base_url.empty()) address.base_url = resolve_base_url(*base_url);
  return address;
}

std::optional<ProviderConnection> provider_connection(const AgentPaths& paths, std::string_view provider,
                                                      const CancelToken& cancel) {
  // The address comes first because the lookup of the key takes it into account.
  ProviderConnection connection = provider_address(paths, provider);
  auto key = provider_api_key(paths, provider, connection.base_url, cancel);
  if (!key) return std::nullopt;
  connection.key = std::move(key->text);
  connection.key_is_token = key->is_token;
  constexpr std::string_view with_list[] = {"openai-responses", "openai-completions", "anthropic-messages",
                                            "google-generative-ai"};
  // A key alone isn't enough: without an address, or with a protocol outside this list, there is
  // no connection.
  if (connection.base_url.empty() || !std::ranges::count(with_list, std::string_view(connection.api)))
    return std::nullopt;
  return connection;
}

}  // namespace corvid
