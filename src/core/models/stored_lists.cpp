#include "core/models/stored_lists.h"

#include "core/json_file.h"
#include "core/models/catalog.h"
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

}  // namespace corvid
