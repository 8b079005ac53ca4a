// All models that are known, by provider and id.
#pragma once

#include <map>
#include <memory>

#include "core/models/definition.h"

namespace corvid {

/// Keys are "provider/id". Copies share the definitions.
using ModelMap = std::map<std::string, std::shared_ptr<const ModelDef>, std::less<>>;

inline std::string model_key(std::string_view provider, std::string_view id) {
  return fmt::format("{}/{}", provider, id);
}

/// Replaces the model of that provider and id.
void put_model(ModelMap& models, ModelDef definition);

/// Calls `function(entry)` for each of a provider's models.
template <class Map, class Function>
void for_each_model_of(Map& models, std::string_view provider, const Function& function) {
  const std::string prefix = model_key(provider, "");
  for (auto entry = models.lower_bound(prefix); entry != models.end() && entry->first.starts_with(prefix);) {
    const auto next = std::next(entry);
    if (entry->second->provider == provider) function(entry);
    entry = next;
  }
}

}  // namespace corvid
