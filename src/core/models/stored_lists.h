// models-store.json: lists of models that providers gave, in place of the program's own.
#pragma once

#include "core/models/model_map.h"
#include "core/paths.h"

namespace corvid {

std::string models_store_json_path(const AgentPaths& paths);
/// Empty when the file is missing or damaged.
JsonObject load_stored_lists(const AgentPaths& paths);

/// Replaces the models of each provider that has a list. What the list doesn't say of a model comes
/// from the catalogue.
void apply_stored_lists(ModelMap& models, const JsonObject& lists);

}  // namespace corvid
