#include "server/stream/hub.h"

#include <algorithm>

#include "base/text.h"
#include "base/time.h"
#include "os/env_text.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;

constexpr auto upkeep_interval = 60s;
constexpr uint64_t smallest_budget = 16384;

uint64_t read_budget(const char* variable, uint64_t usual) {
  const std::string text = env_text(variable).value_or("");
  const auto bytes = parse_unsigned(trim(text));
  return bytes && *bytes >= smallest_budget ? *bytes : usual;
}

}  // namespace

RingBudgets read_ring_budgets() {
  const RingBudgets usual;
  return {.total = read_budget("CORVID_STREAM_RING_BUDGET_BYTES", usual.total),
          .terminal = read_budget("CORVID_STREAM_RING_TERMINAL_MAX_BYTES", usual.terminal),
          .agent = read_budget("CORVID_STREAM_RING_AGENT_MAX_BYTES", usual.agent),
          .file = read_budget("CORVID_STREAM_RING_FILE_MAX_BYTES", usual.file),
          .auth = read_budget("CORVID_STREAM_RING_AUTH_MAX_BYTES", usual.auth)};
}

StreamHub::StreamHub(const RingBudgets& budgets, std::span<const ChannelKind> kinds)
    : budgets_(budgets), kinds_(kinds) {
  // Without it, quiet channels only keep more of their events.
  (void)tasks_.start("ring upkeep", [this] {
    while (tasks_.token().sleep_for(upkeep_interval)) shrink_quiet_rings();
  });
}

std::optional<uint64_t> StreamHub::connect(StreamClient client, const std::shared_ptr<Outbox>& outbox) {
  return connections_.with([&](Connections& connections) -> std::optional<uint64_t> {
    size_t of_page = 0;
    for (const auto& [id, connection] : connections.all)
      of_page += client.holder && connection.client.holder == client.holder;
    if (of_page >= max_connections_of_page) return std::nullopt;
    if (connections.closed) outbox->finish();
    const uint64_t id = connections.next++;
    connections.all.emplace(id, Connection{std::move(client), outbox, now_ms()});
    return id;
  });
}

uint64_t StreamHub::new_listener() {
  return connections_.with([](Connections& connections) { return connections.next++; });
}

void StreamHub::disconnect(uint64_t connection) {
  connections_.with([&](Connections& connections) { connections.all.erase(connection); });
}

StreamHub::ChannelName StreamHub::read_name(const std::string& name) const {
  const size_t colon = name.find(':');
  if (colon == name.npos) return {};
  const auto kind = std::ranges::find(kinds_, std::string_view(name).substr(0, colon), &ChannelKind::name);
  return {kind == kinds_.end() ? nullptr : &*kind, name.substr(colon + 1)};
}

StreamHub::SharedChannel StreamHub::find(const std::string& name) const {
  return channels_.with([&](const Channels& channels) {
    const auto found = channels.find(name);
    return found == channels.end() ? nullptr : found->second;
  });
}

std::shared_ptr<std::mutex> StreamHub::lock_of(const std::string& name) {
  return openings_.with([&](auto& openings) {
    std::erase_if(openings, [](const auto& entry) { return entry.second.expired(); });
    std::weak_ptr<std::mutex>& known = openings[name];
    auto mutex = known.lock();
    if (!mutex) known = mutex = std::make_shared<std::mutex>();
    return mutex;
  });
}

Result<StreamHub::SharedChannel, SubscribeError> StreamHub::open(AppState& state, const std::string& name,
                                                                 bool returns) {
  const auto [kind, id] = read_name(name);
  if (id.empty() || !kind) return std::unexpected(SubscribeError::unknown_channel());
  const auto opening = lock_of(name);
  const std::lock_guard lock(*opening);
  if (auto channel = find(name); channel && channel->outdated()) {
    forget(channel);
  } else if (channel) {
    const bool is_over = kind->resume == ResumeMode::all && channel->source_over() && !returns;
    if (!is_over) return channel;
    remove_unused(channel);
    forget(channel);  // whoever still looks at its end keeps that
  }
  auto source = kind->open(state, id);
  if (!source) return std::unexpected(std::move(source).error());
  return add(name, *kind, *std::move(source));
}

Result<StreamHub::SharedChannel, SubscribeError> StreamHub::add(const std::string& name,
                                                                const ChannelKind& kind,
                                                                std::unique_ptr<EventSource> source) {
  const auto channel =
      std::make_shared<StreamChannel>(name, kind, budgets_.*kind.largest_ring, std::move(source), losses_,
                                      [this](int64_t growth) { account(growth); });
  channels_.with([&](Channels& channels) { channels[name] = channel; });
  if (const auto started = channel->start(); !started) {
    forget(channel);
    channel->remove();
    return std::unexpected(SubscribeError::unavailable(started.error().message));
  }
  return channel;
}

Result<StreamHub::SharedChannel, SubscribeError> StreamHub::join(AppState& state, const std::string& name,
                                                                 uint64_t listener,
                                                                 const std::shared_ptr<Outbox>& outbox,
                                                                 const StreamCursor& cursor) {
  while (true) {
    auto channel = open(state, name, cursor.given());
    if (!channel) return channel;
    const auto turn = outbox->wait_for_room();
    switch ((*channel)->subscribe(listener, outbox, cursor)) {
      case StreamChannel::Subscription::made:
        return channel;
      case StreamChannel::Subscription::cursor_too_old:
        return nullptr;
      case StreamChannel::Subscription::already_made:
        return std::unexpected(
            SubscribeError{"already_subscribed", "This connection already subscribes to it"});
      case StreamChannel::Subscription::channel_removed:
        forget(*channel);
    }
  }
}

void StreamHub::leave(const SharedChannel& channel, uint64_t listener, Farewell farewell) {
  channel->unsubscribe(listener);
  if (!channel->subscribers().empty()) return;
  const auto return_time = channel->kind().return_time;
  if (farewell == Farewell::final || return_time == 0s) return remove_unused(channel);
  const Abandoned abandoned{channel, channel->subscriptions(),
                            std::chrono::steady_clock::now() + return_time};
  abandoned_.with([&](Abandonments& all) {
    auto& waiting = all[return_time];
    waiting.push_back(abandoned);
    // One task for all: connections may break by the hundred. Without a thread for it, this channel stays.
    if (waiting.size() == 1 &&
        !tasks_.start("abandoned channels", [this, return_time] { remove_abandoned(return_time); }))
      waiting.clear();
  });
}

void StreamHub::remove_abandoned(std::chrono::seconds return_time) {
  for (bool more = true; more;) {
    const Abandoned next = abandoned_.with([&](Abandonments& all) { return all[return_time].front(); });
    if (!tasks_.token().sleep_for(next.until - std::chrono::steady_clock::now())) return;
    if (next.channel->subscriptions() == next.subscriptions) remove_unused(next.channel);
    more = abandoned_.with([&](Abandonments& all) {
      all[return_time].pop_front();
      return !all[return_time].empty();
    });
  }
}

void StreamHub::remove_unused(const SharedChannel& channel) {
  if (!channel->remove_if_unused()) return;
  forget(channel);
  channel->remove();
}

void StreamHub::forget(const SharedChannel& channel) {
  channels_.with([&](Channels& channels) {
    const auto found = channels.find(channel->name());
    if (found != channels.end() && found->second == channel) channels.erase(found);
  });
}

std::vector<StreamHub::SharedChannel> StreamHub::channels() const {
  return channels_.with([](const Channels& channels) {
    std::vector<SharedChannel> list;
    for (const auto& [name, channel] : channels) list.push_back(channel);
    return list;
  });
}

void StreamHub::account(int64_t growth) {
  const auto budget = static_cast<int64_t>(std::max(budgets_.total, smallest_budget));
  const int64_t held = ring_bytes_ += growth;
  if (held > budget && growth > 0) trim_rings();
}

// Each kind has its place. First everyone gives half, then all.
void StreamHub::trim_rings() {
  const auto budget = static_cast<int64_t>(std::max(budgets_.total, smallest_budget));
  std::vector<SharedChannel> all = channels();
  std::erase_if(all, [](const SharedChannel& channel) { return channel->kind().trimmed == 0; });
  std::ranges::stable_sort(all, {}, [](const SharedChannel& channel) { return channel->kind().trimmed; });
  for (const uint64_t divisor : {2, 0})
    for (const SharedChannel& channel : all)
      if ((ring_bytes_ -= static_cast<int64_t>(channel->trim(divisor))) <= budget) return;
}

void StreamHub::shrink_quiet_rings() {
  const auto now = std::chrono::steady_clock::now();
  for (const SharedChannel& channel : channels()) channel->shrink_if_quiet(now);
}

void StreamHub::shut_down() {
  connections_.with([](Connections& connections) {
    connections.closed = true;
    for (auto& [id, connection] : connections.all) {
      connection.outbox->send(bye_frame());
      connection.outbox->finish();
    }
  });
  tasks_.cancel();
  for (const SharedChannel& channel : channels()) {
    forget(channel);
    channel->remove();
  }
}

std::vector<StreamHub::ConnectionInfo> StreamHub::connections() const {
  return connections_.with([](const Connections& connections) {
    std::vector<ConnectionInfo> list;
    for (const auto& [id, connection] : connections.all)
      list.push_back({id, connection.client, connection.opened_at});
    return list;
  });
}

StreamHub::Totals StreamHub::totals() const {
  const auto uptime = std::chrono::steady_clock::now() - started_;
  return {
      .uptime_ms = std::chrono::duration_cast<std::chrono::milliseconds>(uptime).count(),
      .connections = connections_.with([](const Connections& connections) { return connections.all.size(); }),
      .ring_bytes = ring_bytes_,
      .ring_budget = budgets_.total,
      .dropped_events = losses_.dropped_events,
      .gaps = losses_.gaps};
}

std::vector<std::string> StreamHub::agent_channel_ids() const {
  constexpr std::string_view prefix = "agent:";
  std::vector<std::string> ids;
  for (const SharedChannel& channel : channels())
    if (channel->name().starts_with(prefix)) ids.push_back(channel->name().substr(prefix.size()));
  return ids;
}

}  // namespace corvid::server
