#include "server/stream/client.h"

#include <algorithm>

#include "base/record.h"
#include "base/text.h"

namespace corvid::server {
namespace {

bool consists_of(std::string_view text, std::string_view signs) {
  return !text.empty() && text.size() <= 64 && std::ranges::all_of(text, [&](char c) {
    return std::isalnum(static_cast<unsigned char>(c)) || signs.contains(c);
  });
}

/// "::ffff:10.0.0.7" is the IPv4 address behind the prefix.
std::string_view without_ipv6_prefix(std::string_view address) {
  if (!address.starts_with("::ffff:") && !address.starts_with("::FFFF:")) return address;
  const std::string_view rest = address.substr(7);
  const auto parts = split(rest, '.');
  const bool is_ipv4 = parts.size() == 4 && std::ranges::all_of(parts, [](std::string_view part) {
                         return !part.empty() && part.size() <= 3 && parse_unsigned(part);
                       });
  return is_ipv4 ? rest : address;
}

std::optional<std::string> forwarded_address(const http::Headers& headers) {
  const auto forwarded = headers.find_text("X-Forwarded-For");
  if (!forwarded) return std::nullopt;
  const std::string_view first = trim(forwarded->substr(0, forwarded->find(',')));
  if (!consists_of(first, ".:%[]_-")) return std::nullopt;
  return std::string(without_ipv6_prefix(first));
}

/// What a user agent is called when it contains one of the texts. The first row that fits counts: many
/// programs also name those that they descend from.
struct AgentName {
  std::string_view name;
  std::array<std::string_view, 4> signs;
};
constexpr AgentName browsers[] = {
    {"Edge", {"Edg/", "EdgA/", "EdgiOS/", "Edge/"}},
    {"Opera", {"OPR/", "Opera"}},
    {"Firefox", {"Firefox/", "FxiOS/"}},
    {"Chrome", {"Chrome/", "CriOS/"}},
};
constexpr AgentName systems[] = {
    {"iOS", {"iPhone", "iPad", "iPod"}},
    {"Android", {"Android"}},
    {"ChromeOS", {"CrOS"}},
    {"Windows", {"Windows"}},
    {"macOS", {"Macintosh", "Mac OS X"}},
    {"Linux", {"Linux"}},
};

std::string_view find_name(std::span<const AgentName> names, std::string_view agent) {
  for (const AgentName& row : names)
    for (const std::string_view sign : row.signs)
      if (!sign.empty() && agent.contains(sign)) return row.name;
  return {};
}

std::optional<std::string> client_label(const http::Headers& headers) {
  const auto agent = headers.find_text("User-Agent");
  if (!agent) return std::nullopt;
  std::string_view browser = find_name(browsers, *agent);
  if (browser.empty() && agent->contains("Version/") && agent->contains("Safari/")) browser = "Safari";
  const std::string_view system = find_name(systems, *agent);
  if (browser.empty() && system.empty()) return std::nullopt;
  return fmt::format("{}{}{}", browser, browser.empty() || system.empty() ? "" : " · ", system);
}

constexpr Field follower_query_fields[]{field<&FollowerQuery::holder>("holder")};

}  // namespace

constexpr FieldList FollowerQuery::fields = follower_query_fields;

StreamClient describe_stream_client(std::optional<std::string> holder, const http::Headers& headers) {
  if (holder && !consists_of(*holder, "-_")) holder.reset();
  return {std::move(holder), forwarded_address(headers), client_label(headers)};
}

JsonObject client_json(const StreamClient& client) {
  return {{"holder", to_json(client.holder)},
          {"address", to_json(client.address)},
          {"client", to_json(client.label)}};
}

Json stream_json(const StreamClient& client, const StreamTimes& times, std::string_view transport) {
  JsonObject json = client_json(client);
  json["openedAt"] = times.opened_at;
  json["connectedAt"] = to_json(times.connected_at);
  json["lastWriteAt"] = to_json(times.last_write_at);
  json["droppedEvents"] = 0;
  json["queuedBytes"] = 0;
  json["transport"] = transport;
  return json;
}

}  // namespace corvid::server
