// What distinguishes the kinds of channels. Each is a row in kind.cpp.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"
#include "server/stream/source.h"

namespace corvid::server {

struct AgentAnswer;  // server/agent_commands.h
struct AppState;

/// How many bytes of events are kept, in all and for a channel of each kind.
struct RingBudgets {
  uint64_t total = 268'435'456;
  uint64_t terminal = 20'971'520;
  uint64_t agent = 8'388'608;
  uint64_t file = 1'048'576;
  uint64_t auth = 262'144;
};

/// Why a client can't have a channel.
struct SubscribeError {
  std::string_view code;
  std::string message;

  static SubscribeError unknown_channel() { return {"unknown_channel", "No such channel"}; }
  static SubscribeError unavailable(std::string message) { return {"unavailable", std::move(message)}; }
};
using OpenedSource = Result<std::unique_ptr<EventSource>, SubscribeError>;

/// What clients resume by: the source's own offset, an event's number, the source's version. With `all`,
/// everyone gets all events from the first, and a source that has ended begins anew for the next.
enum class ResumeMode : uint8_t { offset, seq, version, all };

struct ChannelKind {
  std::string_view name;  // what stands before the colon
  ResumeMode resume;
  uint64_t first_ring;  // bytes that it keeps at first, and at most
  uint64_t RingBudgets::* largest_ring;
  int trimmed;                       // its place when memory is short: 1 gives first, 0 never
  std::chrono::seconds return_time;  // for how long it waits for clients whose connection broke
  bool tells_gaps;                   // a client that can't keep up misses events; otherwise it is cut off
  /// How many bytes of its events may wait for a client who wants it brief. More would hold up all other
  /// channels on a slow line.
  size_t largest_backlog = SIZE_MAX;
  /// Makes the source of the channel with that id. May wait.
  OpenedSource (*open)(AppState& state, const std::string& id);
  /// Does what a client asks of the channel, in the order of the client's frames; nothing when the client
  /// gets no answer. Null when there is nothing to ask. May wait, unless the row says otherwise: then answers
  /// are left out for a client that is far behind.
  std::optional<AgentAnswer> (*command)(AppState& state, const std::string& id, const Json& payload);
  bool commands_wait = true;
};

extern const std::span<const ChannelKind> channel_kinds;

}  // namespace corvid::server
