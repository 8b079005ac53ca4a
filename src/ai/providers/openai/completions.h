// Chat-completions endpoints as a provider: OpenAI's and the many that speak alike.
#pragma once

#include "ai/providers/http_provider.h"

namespace corvid::openai {

AssistantEventStream stream_completions(const HttpProviderSettings& settings, const Model& model,
                                        const ProviderContext& context, const StreamOptions& options);

}  // namespace corvid::openai
