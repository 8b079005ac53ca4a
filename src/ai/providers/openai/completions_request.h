// Requests to chat-completions endpoints.
#pragma once

#include "ai/providers/http_provider.h"
#include "http/client.h"

namespace corvid::openai {

/// Where requests go. The base may end in a version, or in "openai" behind one, or name the whole endpoint.
std::string completions_url(std::string_view base);

/// What goes out where people have sent pictures to a model that is said to read none.
enum class UnreadPictures : uint8_t { sent, noted };

/// Written straight from the conversation. The error says what is missing.
Result<http::ClientRequest> make_completions_request(const HttpProviderSettings& settings, const Model& model,
                                                     const ProviderContext& context,
                                                     const StreamOptions& options,
                                                     UnreadPictures pictures = UnreadPictures::sent);

}  // namespace corvid::openai
