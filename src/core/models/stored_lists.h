// models-store.json: lists of models that providers gave, in place of the program's own.
#pragma once

#include "core/models/external_catalog.h"
#include "core/models/registry.h"

namespace corvid {

std::string models_store_json_path(const AgentPaths& paths);
/// Empty when the file is missing or damaged.
JsonObject load_stored_lists(const AgentPaths& paths);

/// Replaces the models of each provider that has a list. What the list doesn't say of a model comes
/// from the catalogue; the address only if models.json, whose entries follow, has none for the provider.
void apply_stored_lists(ModelMap& models, const JsonObject& lists, const JsonObject& provider_entries);

struct DiscoveredModel {
  std::string id;
  std::optional<std::string> name;
};
/// The models in a provider's answer, as its protocol lists them.
std::vector<DiscoveredModel> parse_model_listing(std::string_view api, const Json& answer);

/// Makes the listed models those of the provider, which answered over `connection`. New ones are left
/// out when their name says that they are for something else than conversation. Answers whether
/// anything changed.
Result<bool> store_discovered_models(const AgentPaths& paths, const std::string& provider,
                                     const ProviderConnection& connection,
                                     const std::vector<DiscoveredModel>& discovered);

/// Forgets the lists of all providers that models.json now gives an address of their own, or no longer does:
/// they tell what there is elsewhere. `earlier_entries` are those from before the change.
Result<> forget_outdated_lists(const AgentPaths& paths, const JsonObject& earlier_entries);

/// The provider's models that can hold a conversation.
CatalogModels conversation_models_of(const CatalogModels& models, std::string_view provider);
/// Takes over the external catalogue's lists, but for providers with an address of the user's own. Known
/// ones are still reached as before. Answers whether any model came, went or changed its name.
Result<bool> store_imported_models(const AgentPaths& paths, const CatalogModels& imported);

}  // namespace corvid
