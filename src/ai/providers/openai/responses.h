// The Responses API as a provider.
#pragma once

#include "ai/providers/http_provider.h"

namespace corvid::openai {

AssistantEventStream stream_responses(const HttpProviderSettings& settings, const Model& model,
                                      const ProviderContext& context, const StreamOptions& options);

}  // namespace corvid::openai
