#include "core/models/stored_lists.h"

#include <algorithm>
#include <set>

#include "base/text.h"
#include "core/json_file.h"
#include "core/models/catalog.h"
#include "core/models/custom_providers.h"
#include "os/path.h"

namespace corvid {
namespace {

// What is known of a model before its entry is read. A new model is reached as its provider's others.
JsonObject known_facts(std::string_view provider, std::string_view id) {
  const ModelMap& catalog = builtin_model_catalog();
  if (const auto known = catalog.find(model_key(provider, id)); known != catalog.end())
    return to_json(*known->second).get_object();
  JsonObject facts;
  for_each_model_of(catalog, provider, [&](auto other) {
    if (facts.empty()) facts = {{"api", other->second->api}, {"baseUrl", other->second->base_url}};
  });
  return facts;
}

std::optional<ModelDef> read_entry(std::string_view provider, const Json& entry) {
  const auto id = string_member(entry, "id");
  if (!id) return std::nullopt;
  JsonObject facts = known_facts(provider, *id);
  for (const auto& [key, value] : entry.get_object())
    if (!value.is_null()) facts[key] = value;
  return parse_model_def(provider, facts);
}

bool is_for_conversation(std::string_view id) {
  constexpr std::string_view other_uses[] = {"embedding",  "embed-", "tts",        "whisper",  "dall-e",
                                             "moderation", "rerank", "transcribe", "realtime", "-image",
                                             "image-",     "audio",  "sora",       "veo"};
  const std::string lower = to_lower_ascii(id);
  return std::ranges::none_of(other_uses, [&](std::string_view use) { return lower.contains(use); });
}

std::optional<JsonObject> describe(const std::string& provider, const ProviderConnection& connection,
                                   const DiscoveredModel& model, const ModelMap& known) {
  if (const auto definition = known.find(model_key(provider, model.id)); definition != known.end()) {
    JsonObject entry = to_json(*definition->second).get_object();
    entry.erase("apiKey");
    return entry;
  }
  if (!is_for_conversation(model.id)) return std::nullopt;
  return JsonObject{{"id", model.id},
                    {"name", model.name.value_or(model.id)},
                    {"provider", provider},
                    {"api", connection.api},
                    {"baseUrl", connection.base_url}};
}

JsonObject describe(const CatalogModel& model) {
  // The external catalogue doesn't know our protocols. New providers get the usual one.
  JsonObject way = known_facts(model.provider, model.id);
  if (way.empty())
    way = {{"api", model.provider.contains("anthropic") ? model_api::anthropic_messages
                                                        : model_api::openai_completions},
           {"baseUrl", model.provider_base_url.value_or("")}};
  JsonObject entry{{"id", model.id}, {"name", model.name}, {"provider", model.provider}, {"api", way["api"]}};
  entry["reasoning"] = model.reasoning.value_or(false);
  entry["input"] =
      model.input.empty() ? JsonArray{"text"} : JsonArray(model.input.begin(), model.input.end());
  entry["cost"] = {{"input", model.cost.input.value_or(0)},
                   {"output", model.cost.output.value_or(0)},
                   {"cacheRead", model.cost.cache_read.value_or(0)},
                   {"cacheWrite", model.cost.cache_write.value_or(0)}};
  if (const Json& base_url = way["baseUrl"]; base_url != Json("")) entry["baseUrl"] = base_url;
  if (model.context_window) entry["contextWindow"] = *model.context_window;
  if (model.max_tokens) entry["maxTokens"] = *model.max_tokens;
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

void apply_stored_lists(ModelMap& models, const JsonObject& lists) {
  for (const auto& [provider, list] : lists) {
    const Json* entries = find_member(list, "models");
    if (!entries || !entries->is_array()) continue;
    for_each_model_of(models, provider, [&](auto model) { models.erase(model); });
    for (const Json& entry : entries->get_array())
      if (auto definition = read_entry(provider, entry)) put_model(models, *std::move(definition));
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

Result<bool> store_imported_models(const AgentPaths& paths, const CatalogModels& imported) {
  std::map<std::string, JsonArray> by_provider;
  for (const CatalogModel& model : imported) by_provider[model.provider].push_back(describe(model));
  bool changed = false;
  TRY(change_json_file(models_store_json_path(paths), [&](JsonObject& lists) -> Result<> {
    const auto before = fingerprint(lists);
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
