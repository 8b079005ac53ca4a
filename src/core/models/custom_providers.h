// models.json: providers and models of the user's own, and other settings for known ones.
#pragma once

#include "core/models/model_map.h"
#include "core/settings/paths.h"

namespace corvid {

/// Provider ids with what is configured for each; empty when the file is missing or damaged.
JsonObject load_provider_entries(const AgentPaths& paths);

/// Whether the user says where a provider is reached. All its models are reached there then, and its key goes
/// nowhere else; what others know of a provider of that name says nothing of this one.
bool has_own_address(const JsonObject& provider_entries, std::string_view provider);

/// Adds the models of the entries, and gives all models of these providers their settings.
void apply_custom_models(ModelMap& models, const JsonObject& provider_entries);

/// What the user calls the providers, by their ids.
std::map<std::string, std::string> custom_provider_names(const JsonObject& provider_entries);

/// The first error in a models.json that is to be stored: an image size limit that is no positive
/// whole number of bytes.
std::optional<std::string> check_image_size_limits(const Json& document);

}  // namespace corvid
