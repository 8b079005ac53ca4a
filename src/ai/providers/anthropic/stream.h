// Replies of the Anthropic Messages API.
#pragma once

#include "ai/providers/anthropic/diagnostics.h"
#include "ai/providers/reply.h"
#include "ai/providers/sse_reader.h"

namespace corvid::anthropic {

/// Reads a streamed reply to its end. `diagnostics` may be null.
void read_stream(Reply& reply, const ModelCost& cost, SseReader& events, Diagnostics* diagnostics);

/// Reads a reply that comes in one piece. Only its text is taken.
void read_whole(Reply& reply, http::ClientResponse& response);

}  // namespace corvid::anthropic
