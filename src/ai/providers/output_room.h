// How much a model can still write after what it has to read.
#pragma once

#include "ai/provider.h"

namespace corvid {

/// What the service counted for the newest reply, and roughly what came after it.
uint64_t estimate_prompt_tokens(const ProviderContext& context);

/// The limit, lowered to what the conversation leaves of the window: services that count both together refuse
/// the request otherwise. At least 1.
uint64_t fit_output_limit(uint64_t limit, const Model& model, uint64_t prompt_tokens);

}  // namespace corvid
