#include "server/stream/statistics.h"

#include <algorithm>
#include <set>

#include "server/stream/kind.h"

namespace corvid::server {
namespace {

JsonObject counts_json(SubscriberCounts counts, std::string_view file_key = "file") {
  JsonObject json;
  for (const ChannelKind& kind : channel_kinds)
    json[kind.name == "file" ? file_key : kind.name] = counts[kind.name];
  return json;
}

struct Page {
  StreamClient client;
  uint64_t connections = 0;
  uint64_t channels = 0;
  SubscriberCounts counts;
};

}  // namespace

SubscriberCounts count_subscribers(const StreamHub& hub) {
  std::set<uint64_t> sockets;
  for (const StreamHub::ConnectionInfo& connection : hub.connections()) sockets.insert(connection.id);
  SubscriberCounts counts;
  for (const auto& channel : hub.channels())
    for (const uint64_t subscriber : channel->subscribers())
      counts[channel->kind().name] += sockets.count(subscriber);
  return counts;
}

std::vector<JsonObject> stream_pages(const StreamHub& hub) {
  std::map<std::optional<std::string>, Page> pages;
  std::map<uint64_t, Page*> by_connection;
  for (const StreamHub::ConnectionInfo& connection : hub.connections()) {
    Page& page = pages[connection.client.holder];
    by_connection[connection.id] = &page;
    ++page.connections;
    page.client.holder = connection.client.holder;
    if (!page.client.address) page.client.address = connection.client.address;
    if (!page.client.label) page.client.label = connection.client.label;
  }
  for (const auto& channel : hub.channels())
    for (const uint64_t connection : channel->subscribers())
      if (const auto found = by_connection.find(connection); found != by_connection.end()) {
        ++found->second->channels;
        ++found->second->counts[channel->kind().name];
      }

  std::vector<JsonObject> list;
  for (const auto& [holder, page] : pages) {
    JsonObject json = client_json(page.client);
    json["connections"] = page.connections;
    json["channels"] = page.channels;
    for (const auto& [key, count] : counts_json(page.counts, "fileWatch")) json[key] = count;
    list.push_back(std::move(json));
  }
  return list;
}

std::vector<Json> agent_channel_clients(const StreamHub& hub, const std::string& session_id) {
  std::vector<Json> clients;
  const auto channel = hub.find("agent:" + session_id);
  if (!channel) return clients;
  const std::vector<uint64_t> subscribers = channel->subscribers();
  for (const StreamHub::ConnectionInfo& connection : hub.connections())
    if (std::ranges::count(subscribers, connection.id) > 0)
      clients.push_back(
          stream_json(connection.client,
                      {.opened_at = connection.opened_at, .connected_at = channel->created_at()}, "bus"));
  return clients;
}

Json stream_stats_json(const StreamHub& hub) {
  SubscriberCounts channels, streams;
  uint64_t subscribers = 0;
  JsonArray list;
  for (const auto& channel : hub.channels()) {
    Json info = channel->info();
    const auto listening = info.at("subscribers").to_number<uint64_t>();
    ++channels[channel->kind().name];
    streams[channel->kind().name] += listening;
    subscribers += listening;
    list.push_back(std::move(info));
  }
  const StreamHub::Totals totals = hub.totals();
  const auto pages = stream_pages(hub);
  return {{"protocol", 1},
          {"uptimeMs", totals.uptime_ms},
          {"connections", totals.connections},
          {"maxConnectionsPerHolder", max_connections_of_page},
          {"channels", list.size()},
          {"channelsByKind", counts_json(channels)},
          {"subscribers", subscribers},
          {"streamsByKind", counts_json(streams)},
          {"ringBytes", totals.ring_bytes},
          {"ringBudgetBytes", totals.ring_budget},
          {"dropped", totals.dropped_events},
          {"gaps", totals.gaps},
          {"pages", JsonArray(pages.begin(), pages.end())},
          {"channelList", std::move(list)}};
}

}  // namespace corvid::server
