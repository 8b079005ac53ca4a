// The model of a session, and the road to it. The only place where sessions ask for models and keys.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "ai/provider.h"
#include "core/settings/paths.h"

namespace corvid {

/// Nothing when no such model is configured.
std::optional<Model> find_model(const AgentPaths& paths, std::string_view provider, std::string_view id);
/// The model for sessions that have none yet.
std::optional<Model> find_default_model(const AgentPaths& paths);

/// Reaches the provider's models by the protocol that each names. Models and keys are looked up at every
/// request: what the user changes counts at once.
std::shared_ptr<ModelProvider> new_session_provider(const AgentPaths& paths, std::string name);

}  // namespace corvid
