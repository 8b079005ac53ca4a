// The providers that reach a service over HTTP, one for each protocol.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ai/provider.h"

namespace corvid {

struct HttpProviderSettings {
  std::string name;
  std::vector<Model> models;
  std::optional<std::string> api_key;  // where the request's options bring none
};

/// Whether there is a provider for models of this `api`.
bool speaks_protocol(std::string_view api);
/// The provider for models of this `api`; null when there is none.
std::unique_ptr<ModelProvider> new_http_provider(std::string_view api, HttpProviderSettings settings);

}  // namespace corvid
