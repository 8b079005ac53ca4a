#include "core/models/custom_providers.h"

#include "base/text.h"
#include "core/settings/json_file.h"

namespace corvid {
namespace {

// What an entry says of all models of its provider.
struct ProviderSettings {
  std::optional<std::string> api, base_url, api_key;
};

ProviderSettings read_provider_settings(const Json& entry) {
  const auto text = [&](std::string_view key) {
    const auto member = string_member(entry, key);
    return member ? std::optional<std::string>(*member) : std::nullopt;
  };
  return {.api = text("api"), .base_url = text("baseUrl"), .api_key = text("apiKey")};
}

const JsonArray* models_of(const Json& entry) {
  const Json* models = find_member(entry, "models");
  return models ? models->if_array() : nullptr;
}

void add_models(ModelMap& models, std::string_view provider, const Json& entry) {
  const JsonArray* elements = models_of(entry);
  if (!elements) return;
  const ProviderSettings settings = read_provider_settings(entry);
  for (const Json& element : *elements) {
    auto definition = parse_model_def(provider, element);
    if (!definition) continue;
    if (settings.api) definition->api = *settings.api;
    if (settings.base_url) definition->base_url = *settings.base_url;
    if (settings.api_key) definition->api_key = settings.api_key;
    put_model(models, *std::move(definition));
  }
}

void give_settings(ModelMap& models, std::string_view provider, const ProviderSettings& settings) {
  for_each_model_of(models, provider, [&](auto entry) {
    const ModelDef& old = *entry->second;
    const bool new_api = settings.api && old.api != *settings.api;
    const bool new_key = settings.api_key && !old.api_key;
    const bool new_address =
        settings.base_url && !settings.base_url->empty() && old.base_url != *settings.base_url;
    if (!new_api && !new_key && !new_address) return;
    auto changed = std::make_shared<ModelDef>(old);
    if (new_api) changed->api = *settings.api;
    if (new_key) changed->api_key = settings.api_key;
    if (new_address) changed->base_url = *settings.base_url;
    entry->second = std::move(changed);
  });
}

// A whole number of bytes that JavaScript can hold exactly, also as decimal digits.
std::optional<uint64_t> parse_positive_safe_integer(const Json& json) {
  constexpr uint64_t largest = (uint64_t{1} << 53) - 1;
  std::optional<uint64_t> number = whole_number(json);
  if (json.is_string())
    if (const auto digits = trim(json.get_string()); !digits.starts_with('+'))
      number = parse_unsigned(digits);
  return number && *number >= 1 && *number <= largest ? number : std::nullopt;
}

}  // namespace

void put_model(ModelMap& models, ModelDef definition) {
  std::string key = model_key(definition.provider, definition.id);
  models.insert_or_assign(std::move(key), std::make_shared<const ModelDef>(std::move(definition)));
}

JsonObject load_provider_entries(const AgentPaths& paths) {
  auto file = read_json_object_file(models_json_path(paths));
  if (!file || !file->is_object()) return {};
  Json* providers = file->get_object().if_contains("providers");
  return providers && providers->is_object() ? std::move(providers->get_object()) : JsonObject();
}

bool has_own_address(const JsonObject& provider_entries, std::string_view provider) {
  const Json* entry = provider_entries.if_contains(provider);
  return entry && !string_member(*entry, "baseUrl").value_or("").empty();
}

void apply_custom_models(ModelMap& models, const JsonObject& provider_entries) {
  for (const auto& [provider, entry] : provider_entries) add_models(models, provider, entry);
  for (const auto& [provider, entry] : provider_entries)
    give_settings(models, provider, read_provider_settings(entry));
}

std::map<std::string, std::string> custom_provider_names(const JsonObject& provider_entries) {
  std::map<std::string, std::string> names;
  for (const auto& [provider, entry] : provider_entries)
    if (const auto name = trim(string_member(entry, "name").value_or("")); !name.empty())
      names.emplace(provider, name);
  return names;
}

std::optional<std::string> check_image_size_limits(const Json& document) {
  const Json* providers = find_member(document, "providers");
  if (!providers || !providers->is_object()) return std::nullopt;
  for (const auto& [provider, entry] : providers->get_object()) {
    const JsonArray* models = models_of(entry);
    if (!models) continue;
    for (const Json& model : *models) {
      const auto id = string_member(model, "id");
      if (id && trim(*id).empty()) continue;
      boost::system::error_code missing;
      const Json* limit = model.find_pointer("/inputLimits/images/resize/maxBytes", missing);
      if (limit && !parse_positive_safe_integer(*limit))
        return fmt::format("Image size limit of {}/{} must be a positive whole number of bytes",
                           std::string_view(provider), id.value_or("?"));
    }
  }
  return std::nullopt;
}

}  // namespace corvid
