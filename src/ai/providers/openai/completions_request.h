// Requests to chat-completions endpoints.
#pragma once

#include "ai/providers/http_provider.h"
#include "http/client.h"

namespace corvid::openai {

/// Where requests go. The base may end in a version, or in "openai" behind one, or name the whole endpoint.
std::string completions_url(std::string_view base);

/// Written straight from the conversation. The error says what is missing.
Result<http::ClientRequest> make_completions_request(const HttpProviderSettings& settings, const Model& model,
                                                     const ProviderContext& context,
                                                     const StreamOptions& options);

}  // namespace corvid::openai
