// Requests to the Responses API.
#pragma once

#include "ai/providers/http_provider.h"
#include "ai/providers/openai/responses_input.h"
#include "http/client.h"

namespace corvid::openai {

/// The tools that this model is offered as taking plain text.
TextTools find_text_tools(const Model& model, const std::vector<Tool>& tools);

/// Where requests go. The base may end in "/v1".
std::string responses_url(std::string_view base);

/// Written straight from the conversation. The error says what is missing.
Result<http::ClientRequest> make_responses_request(const HttpProviderSettings& settings, const Model& model,
                                                   const ProviderContext& context,
                                                   const StreamOptions& options);

}  // namespace corvid::openai
