// Requests to chat-completions endpoints.
#pragma once

#include "ai/providers/http_provider.h"
#include "http/client.h"

namespace corvid::openai {

/// Written straight from the conversation. The error says what is missing.
Result<http::ClientRequest> make_completions_request(const HttpProviderSettings& settings, const Model& model,
                                                     const ProviderContext& context,
                                                     const StreamOptions& options);

}  // namespace corvid::openai
