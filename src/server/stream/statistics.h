// What the stream socket is doing just now, for whoever looks for a fault.
#pragma once

#include <string>
#include <vector>

#include "server/stream/hub.h"

namespace corvid::server {

struct SubscriberCounts {
  uint64_t agent = 0;
  uint64_t terminal = 0;
  uint64_t file = 0;
  uint64_t auth = 0;
};
/// Over WebSockets: event streams are in a list of their own.
SubscriberCounts count_subscribers(const StreamHub& hub);

/// An object for each page, ordered by their names; first that of connections without one.
std::vector<JsonObject> stream_pages(const StreamHub& hub);

/// Who follows an agent session.
std::vector<Json> agent_channel_clients(const StreamHub& hub, const std::string& session_id);

Json stream_stats_json(const StreamHub& hub);

}  // namespace corvid::server
