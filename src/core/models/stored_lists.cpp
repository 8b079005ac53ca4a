#include "core/models/stored_lists.h"

#include <algorithm>
#include <set>

#include "base/text.h"
#include "core/models/catalog.h"
#include "core/models/custom_providers.h"
#include "core/settings/json_file.h"
#include "os/path.h"

namespace corvid {
namespace {

size_t common_beginning(std::string_view a, std::string_view b) {
  return std::ranges::mismatch(a, b).in1 - a.begin();
}

/// The catalogue's model that shows how this one is reached: itself, else its nearest relative at the
/// provider. Where models differ in their protocol, nobody knows which one a new model speaks, but most
/// understand chat completions as well.
std::shared_ptr<const ModelDef> find_guide(std::string_view provider, std::string_view id) {
  const ModelMap& catalog = builtin_model_catalog();
  if (const auto known = catalog.find(model_key(provider, id)); known != catalog.end()) return known->second;
  std::vector<std::shared_ptr<const ModelDef>> relatives, chat;
  for_each_model_of(catalog, provider, [&](auto other) {
    relatives.push_back(other->second);
    if (other->second->api == model_api::openai_completions) chat.push_back(other->second);
  });
  if (!chat.empty()) relatives = std::move(chat);
  // Of several as near, the last is the newest, as their names go.
  std::shared_ptr<const ModelDef> nearest;
  for (const auto& relative : relatives)
    if (!nearest || common_beginning(relative->id, id) >= common_beginning(nearest->id, id))
      nearest = relative;
  return nearest;
}

bool is_catalog_address(std::string_view provider, std::string_view base_url) {
  bool found = false;
  for_each_model_of(builtin_model_catalog(), provider,
                    [&](auto model) { found |= model->second->base_url == base_url; });
  return found;
}

/// Whether they share a name, such as "claude-", and so most likely what they can do.
bool is_related(const ModelDef& guide, std::string_view id) {
  return id.substr(0, common_beginning(guide.id, id)).find_first_of("-/.") != id.npos;
}

/// Where the catalogue reaches a provider's models that speak this one's protocol; empty when it knows none.
std::string catalogue_address(const ModelDef& definition) {
  std::string address;
  for_each_model_of(builtin_model_catalog(), definition.provider, [&](auto other) {
    const ModelDef& known = *other->second;
    if (known.api == definition.api && (address.empty() || known.id == definition.id))
      address = known.base_url;
  });
  return address;
}

/// Lists come from elsewhere, and what they put in braces is filled in from our environment: only variables
/// that the catalogue itself uses may be, or any secret could be asked for.
std::string without_foreign_variables(std::string_view url) {
  const auto is_known = [](std::string_view variable) {
    return std::ranges::any_of(builtin_model_catalog(),
                               [&](const auto& model) { return model.second->base_url.contains(variable); });
  };
  std::string harmless;
  for (size_t open; (open = url.find('{')) != std::string_view::npos;) {
    const std::string_view variable = url.substr(open, url.find('}', open) + 1 - open);
    harmless.append(url, 0, open).append(is_known(variable) ? "{" : "%7B");
    url.remove_prefix(open + 1);
  }
  return harmless.append(url);
}

std::optional<ModelDef> read_entry(std::string_view provider, const Json& entry, bool has_own_address) {
  const auto id = string_member(entry, "id");
  if (!id) return std::nullopt;
  const auto guide = find_guide(provider, *id);
  JsonObject facts;
  if (guide && guide->id == *id) facts = to_json(*guide).get_object();
  for (const char* own : {"name", "api", "baseUrl"}) facts.erase(own);
  for (const auto& [key, value] : entry.get_object())
    if (!value.is_null()) facts[key] = value;
  auto definition = parse_model_def(provider, facts);
  if (guide && definition->base_url.empty() && !has_own_address) definition->api = guide->api;
  // The provider may have moved since the list was stored, and the key must not go to where it was.
  const std::string address = has_own_address ? "" : catalogue_address(*definition);
  definition->base_url =
      has_own_address || !address.empty() ? address : without_foreign_variables(definition->base_url);
  return definition;
}

bool is_for_conversation(std::string_view id) {
  constexpr std::string_view other_uses[] = {"embedding",  "embed-", "tts",        "whisper",  "dall-e",
                                             "moderation", "rerank", "transcribe", "realtime", "-image",
                                             "image-",     "audio",  "sora",       "veo"};
  const std::string lower = to_lower_ascii(id);
  return std::ranges::none_of(other_uses, [&](std::string_view use) { return lower.contains(use); });
}

/// What a new model can do, by a relative that is known.
void take_abilities(JsonObject& entry, const ModelDef& guide, std::initializer_list<std::string_view> keys) {
  if (!is_related(guide, string_member(entry, "id").value_or(""))) return;
  const JsonObject facts = to_json(guide).get_object();
  for (const std::string_view key : keys)
    if (const Json* value = facts.if_contains(key); value && !value->is_null()) entry[key] = *value;
}

std::optional<JsonObject> describe(const std::string& provider, const ProviderConnection& connection,
                                   const DiscoveredModel& model, const ModelMap& known) {
  if (const auto definition = known.find(model_key(provider, model.id)); definition != known.end()) {
    JsonObject entry = to_json(*definition->second).get_object();
    entry.erase("apiKey");
    return entry;
  }
  if (!is_for_conversation(model.id)) return std::nullopt;
  JsonObject entry{{"id", model.id},
                   {"name", model.name.value_or(model.id)},
                   {"provider", provider},
                   {"api", connection.api},
                   {"baseUrl", connection.base_url}};
  if (const auto guide = find_guide(provider, model.id)) {
    // An address of the user's own speaks what it has spoken now.
    if (is_catalog_address(provider, connection.base_url)) {
      entry["api"] = guide->api;
      entry["baseUrl"] = guide->base_url;
    }
    take_abilities(entry, *guide, {"reasoning", "thinkingLevelMap", "input", "compat"});
  }
  return entry;
}

JsonObject describe(const CatalogModel& model) {
  // The external catalogue doesn't know our protocols. New providers get the usual one.
  const auto guide = find_guide(model.provider, model.id);
  const std::string_view api = guide                                  ? guide->api
                               : model.provider.contains("anthropic") ? model_api::anthropic_messages
                                                                      : model_api::openai_completions;
  const std::string base_url = guide ? guide->base_url : model.provider_base_url.value_or("");
  JsonObject entry{{"id", model.id}, {"name", model.name}, {"provider", model.provider}, {"api", api}};
  entry["reasoning"] = model.reasoning.value_or(false);
  entry["input"] =
      model.input.empty() ? JsonArray{"text"} : JsonArray(model.input.begin(), model.input.end());
  entry["cost"] = {{"input", model.cost.input.value_or(0)},
                   {"output", model.cost.output.value_or(0)},
                   {"cacheRead", model.cost.cache_read.value_or(0)},
                   {"cacheWrite", model.cost.cache_write.value_or(0)}};
  if (!base_url.empty()) entry["baseUrl"] = base_url;
  if (model.context_window) entry["contextWindow"] = *model.context_window;
  if (model.max_tokens) entry["maxTokens"] = *model.max_tokens;
  if (guide) take_abilities(entry, *guide, {"thinkingLevelMap", "compat"});
  return entry;
}

// Which models there are, under which names.
std::set<std::string> fingerprint(const JsonObject& lists) {
  std::set<std::string> models;
  for (const auto& [provider, list] : lists)
    if (const Json* entries = find_member(list, "models"); entries && entries->is_array())
      for (const Json& entry : entries->get_array())
        models.insert(write_json(JsonArray{provider, string_member(entry, "id").value_or(""),
                                           string_member(entry, "name").value_or("")}));
  return models;
}

}  // namespace

std::string models_store_json_path(const AgentPaths& paths) {
  return join_path(paths.agent_dir, "models-store.json");
}

JsonObject load_stored_lists(const AgentPaths& paths) {
  auto file = read_json_object_file(models_store_json_path(paths));
  return file && file->is_object() ? std::move(file->get_object()) : JsonObject();
}

void apply_stored_lists(ModelMap& models, const JsonObject& lists, const JsonObject& provider_entries) {
  for (const auto& [provider, list] : lists) {
    const Json* entries = find_member(list, "models");
    if (!entries || !entries->is_array()) continue;
    for_each_model_of(models, provider, [&](auto model) { models.erase(model); });
    const bool is_own = has_own_address(provider_entries, provider);
    for (const Json& entry : entries->get_array())
      if (auto definition = read_entry(provider, entry, is_own)) put_model(models, *std::move(definition));
  }
}

std::vector<DiscoveredModel> parse_model_listing(std::string_view api, const Json& answer) {
  const bool google = api == "google-generative-ai";
  const Json* list = find_member(answer, google ? "models" : "data");
  std::vector<DiscoveredModel> models;
  if (!list || !list->is_array()) return models;
  for (const Json& item : list->get_array()) {
    std::string_view id = string_member(item, google ? "name" : "id").value_or("");
    if (google && id.starts_with("models/")) id.remove_prefix(7);
    if (id.empty()) continue;
    const char* name_key = !google && find_member(item, "display_name") ? "display_name" : "displayName";
    const auto name = string_member(item, name_key);
    models.push_back({std::string(id), name ? std::optional<std::string>(*name) : std::nullopt});
  }
  return models;
}

Result<bool> store_discovered_models(const AgentPaths& paths, const std::string& provider,
                                     const ProviderConnection& connection,
                                     const std::vector<DiscoveredModel>& discovered) {
  ModelMap known = builtin_model_catalog();
  apply_custom_models(known, load_provider_entries(paths));
  JsonArray entries;
  std::set<std::string_view> ids;
  for (const DiscoveredModel& model : discovered)
    if (ids.insert(model.id).second)
      if (auto entry = describe(provider, connection, model, known)) entries.push_back(*std::move(entry));
  if (entries.empty()) return false;

  bool changed = false;
  TRY(change_json_file(models_store_json_path(paths), [&](JsonObject& lists) -> Result<> {
    const Json list{{"models", std::move(entries)}};
    const Json* old = lists.if_contains(provider);
    changed = !old || *old != list;
    lists[provider] = list;
    return {};
  }));
  return changed;
}

Result<> forget_outdated_lists(const AgentPaths& paths, const JsonObject& earlier_entries) {
  const JsonObject entries = load_provider_entries(paths);
  TRY(change_json_file(models_store_json_path(paths), [&](JsonObject& lists) -> Result<> {
    std::vector<std::string> outdated;
    for (const auto& [provider, list] : lists)
      if (has_own_address(earlier_entries, provider) != has_own_address(entries, provider))
        outdated.emplace_back(provider);
    for (const std::string& provider : outdated) lists.erase(provider);
    return {};
  }));
  return {};
}

CatalogModels conversation_models_of(const CatalogModels& models, std::string_view provider) {
  CatalogModels own;
  std::ranges::copy_if(models, std::back_inserter(own), [&](const CatalogModel& model) {
    return model.provider == provider && is_for_conversation(model.id);
  });
  return own;
}

Result<bool> store_imported_models(const AgentPaths& paths, const CatalogModels& imported) {
  const JsonObject provider_entries = load_provider_entries(paths);
  std::map<std::string, JsonArray> by_provider;
  for (const CatalogModel& model : imported)
    if (!has_own_address(provider_entries, model.provider))
      by_provider[model.provider].push_back(describe(model));
  bool changed = false;
  TRY(change_json_file(models_store_json_path(paths), [&](JsonObject& lists) -> Result<> {
    const auto before = fingerprint(lists);
    lists.erase("__proto__");  // no provider, but what scripts of other programs stumble over
    for (auto& [provider, entries] : by_provider) {
      Json& list = lists[provider];
      if (!list.is_object()) list = JsonObject();
      list.get_object()["models"] = std::move(entries);
    }
    changed = fingerprint(lists) != before;
    return {};
  }));
  return changed;
}

}  // namespace corvid
