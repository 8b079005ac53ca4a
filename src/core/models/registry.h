// Which models there are, which of them can be used, and how a session reaches its own.
#pragma once

#include "core/models/credentials.h"
#include "core/models/model_map.h"
#include "core/models/obstacle.h"
#include "core/settings/paths.h"

namespace corvid {

/// All known models: the program's own, the lists that providers gave, and models.json.
ModelMap load_available_models(const AgentPaths& paths);

/// Null when there is no such model.
std::shared_ptr<const ModelDef> resolve_model_reference(const AgentPaths& paths, std::string_view provider,
                                                        std::string_view id);

/// The key of the model's provider, else one that only the model has. Look it up for every request:
/// people change keys while sessions are open.
std::optional<ApiKey> model_api_key(const AgentPaths& paths, const Model& model, const CancelToken& cancel);

struct ModelChoice {
  std::string provider;
  std::string id;
  static const FieldList fields;
};

struct ModelListEntry {
  std::string id;
  std::string name;
  std::string provider;
  std::string provider_name;
  std::vector<std::string> input;
  std::optional<uint64_t> context_window;
  static const FieldList fields;
};

/// What our own agent can do with the listed models, where that isn't plain.
struct OwnAgentModels {
  std::map<std::string, Obstacle> out_of_reach;  // as in `names`
  bool is_open = false;                          // the settings name no model to begin with
  std::optional<ModelChoice> begins_with;        // where they name none that is in reach
  static const FieldList fields;
};

/// What a person chooses from. Keys are "provider:id".
struct ModelStore {
  std::map<std::string, std::string> names;
  std::vector<ModelListEntry> models;  // by provider, then by name
  std::optional<ModelChoice> default_model;
  std::string default_thinking_level;
  std::optional<std::string> saved_default_thinking_level;
  std::map<std::string, std::vector<ThinkingLevel>> thinking_levels;
  std::map<std::string, std::map<std::string, Json>> thinking_level_maps;
  std::map<std::string, ThinkingLevel> thinking_level_pins;  // by "provider/id"
  bool is_scoped = false;                                    // to the enabled models
  std::optional<OwnAgentModels> own_agent;
  static const FieldList fields;
};

/// The models with a credential: those that are enabled, and all.
struct ModelStores {
  ModelStore enabled;
  ModelStore all;
};
ModelStores load_model_stores(const AgentPaths& paths);

/// The model for a session of our own agent that names none: the one to preselect, if it can be asked.
std::optional<ModelChoice> default_model(const AgentPaths& paths);

struct ProviderConnection {
  std::string api;
  std::string base_url;
  std::optional<std::string> key;
  bool key_is_token = false;
};
/// Where a provider is reached, without its key. The address is empty when nobody knows.
ProviderConnection provider_address(const AgentPaths& paths, std::string_view provider);
/// How a provider is asked which models it has. Nothing without a key, an address or a protocol that
/// has such a list.
std::optional<ProviderConnection> provider_connection(const AgentPaths& paths, std::string_view provider,
                                                      const CancelToken& cancel);

}  // namespace corvid
