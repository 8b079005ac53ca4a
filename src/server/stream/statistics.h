// What the stream socket is doing just now, for whoever looks for a fault.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "server/stream/hub.h"

namespace corvid::server {

/// By the names of channel kinds.
using SubscriberCounts = std::map<std::string_view, uint64_t>;
/// Over WebSockets: event streams are in a list of their own.
SubscriberCounts count_subscribers(const StreamHub& hub);

/// An object for each page, ordered by their names; first that of connections without one.
std::vector<JsonObject> stream_pages(const StreamHub& hub);

/// Who follows an agent session.
std::vector<Json> agent_channel_clients(const StreamHub& hub, const std::string& session_id);

Json stream_stats_json(const StreamHub& hub);

}  // namespace corvid::server
