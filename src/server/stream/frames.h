// The messages that the server sends over the stream socket: one JSON object each.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

namespace corvid::server {

/// One text for all who get it.
using FrameText = std::shared_ptr<const std::string>;

inline constexpr size_t max_client_frame = 1 << 20;
inline constexpr size_t max_channels = 64;

/// The first of every connection.
std::string ready_frame();
std::string pong_frame();
std::string bye_frame();
std::string sub_ok_frame(uint64_t id, std::string_view channel);
std::string subscription_error_frame(uint64_t id, std::string_view channel, std::string_view code,
                                     std::string_view message);
// `body` and `payload` are JSON already.
std::string command_result_frame(std::string_view channel, const Json& request_id, int status,
                                 std::string_view body);
std::string event_frame(std::string_view channel, uint64_t seq, std::string_view payload);

/// An event on its way to all who follow its channel. One thread at a time may use it.
class EventFrame {
 public:
  EventFrame() = default;
  EventFrame(std::string text) : whole_(std::make_shared<const std::string>(std::move(text))) {}
  /// `news` is for clients who keep what they have. For others `write` makes the text, once one of them wants
  /// it.
  EventFrame(std::string news, std::function<std::string()> write)
      : news_(std::make_shared<const std::string>(std::move(news))), write_(std::move(write)) {}

  const FrameText& text(bool brief) const;

 private:
  mutable FrameText whole_;
  FrameText news_;
  mutable std::function<std::string()> write_;
};

struct EventParts {
  std::string_view seq;
  std::string_view payload;
};
/// Takes apart what `event_frame` has made; nothing for other frames.
std::optional<EventParts> read_event_frame(std::string_view frame);
/// Events that a subscriber has missed.
std::string lost_events_frame(std::string_view channel, uint64_t from, uint64_t to);
/// The answer to a cursor from before all that is kept.
std::string cursor_too_old_frame(std::string_view channel, uint64_t from, uint64_t to);

}  // namespace corvid::server
