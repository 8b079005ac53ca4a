// One client of the stream socket, from its first frame to its end.
#pragma once

#include <cstdint>
#include <memory>

#include "http/websocket.h"
#include "server/state.h"
#include "server/stream/outbox.h"

namespace corvid::server {

/// Returns when the connection is over. `connection` is its number in the hub. Frames of the client are
/// handled one by one, while events and pings go on.
void serve_stream_client(AppState& state, http::WebSocket& socket, uint64_t connection,
                         const std::shared_ptr<Outbox>& outbox, const CancelToken& gone);

}  // namespace corvid::server
