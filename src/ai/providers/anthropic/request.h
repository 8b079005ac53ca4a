// Requests to the Anthropic Messages API.
#pragma once

#include "ai/provider.h"
#include "ai/providers/anthropic/diagnostics.h"
#include "http/client.h"

namespace corvid::anthropic {

/// Whether replies come in one piece, and requests hold plain texts only. For endpoints that know no more:
/// RNIMBO_ANTHROPIC_NON_STREAM is "1".
bool streaming_disabled();

/// What "anthropic-beta" has to hold beside a bearer's token: Anthropic's own service takes none without it.
/// Empty for all others, which refuse it.
std::string_view token_flag(std::string_view base_url);

/// Written straight from the conversation. The error says what is missing. `diagnostics` may be null.
Result<http::ClientRequest> make_request(const Model& model, const ProviderContext& context,
                                         const StreamOptions& options,
                                         const std::optional<std::string>& api_key, Diagnostics* diagnostics);

}  // namespace corvid::anthropic
