// A model as the catalogue, models.json and stored lists describe it, and the Model that comes of it.
#pragma once

#include "ai/model.h"

namespace corvid {

/// Keeps what people wrote as it stands: whatever turns out to make no sense costs only itself.
struct ModelDef {
  std::string id;
  std::string name;
  std::string provider;
  std::string api;
  std::string base_url;                // see resolve_base_url
  std::optional<std::string> api_key;  // see resolve_api_key_value
  bool reasoning = false;
  std::vector<std::string> input;
  std::optional<uint64_t> context_window;
  std::optional<uint64_t> max_tokens;
  Json cost;
  std::map<std::string, Json> thinking_level_map;
  Json compat;  // switches, with or without the name of their protocol around them

  static const FieldList fields;
};

/// Members of another type than expected count as missing. Nothing without a textual id.
std::optional<ModelDef> parse_model_def(std::string_view default_provider, const Json& json);

/// An address with the environment variables filled in that it names, as in "{ACCOUNT_ID}".
std::string resolve_base_url(std::string_view base_url);

/// What requests are made with. Missing prices are 0.
Model to_provider_model(const ModelDef& definition);

/// Those that a person can choose for the model; only `off` when it doesn't reason.
std::vector<ThinkingLevel> thinking_levels(const ModelDef& definition);

}  // namespace corvid
