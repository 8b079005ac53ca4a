// The Anthropic Messages API as a provider.
#pragma once

#include "ai/providers/http_provider.h"

namespace corvid::anthropic {

AssistantEventStream stream(const HttpProviderSettings& settings, const Model& model,
                            const ProviderContext& context, const StreamOptions& options);

}  // namespace corvid::anthropic
