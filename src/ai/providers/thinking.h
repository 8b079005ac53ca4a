// How much a model is asked to think, in the terms that services understand.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "ai/provider.h"

namespace corvid {

/// The level asked for; `off` when there is none.
inline ThinkingLevel requested_level(const StreamOptions& options) {
  return options.reasoning.value_or(ThinkingLevel::off);
}

/// The tokens that this level may take. Above `high` it is lowered to what the model supports.
uint64_t thinking_budget(const Model& model, const StreamOptions& options);

/// The level's name as the model has it, or else the usual one. Nothing when none must be sent.
std::optional<std::string> reasoning_effort(const Model& model, ThinkingLevel level);

}  // namespace corvid
