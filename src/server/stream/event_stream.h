// The other way to follow events: an HTTP answer of server-sent events. The list of those that are open is
// in subscribers.h.
#pragma once

#include <memory>
#include <string>

#include "http/message.h"
#include "server/state.h"
#include "server/stream/hub.h"

namespace corvid::server {

struct EventStreamOptions {
  EventStreamKind kind;
  std::string target;  // what it follows, for the list
  std::optional<std::string> holder = {};
  /// An event's fields, each with its line end.
  std::string (*fields)(std::string_view payload) = data_field;

  static std::string data_field(std::string_view payload);
};

/// Runs the source for this client alone, from its snapshot to its end. A slow client holds it up.
http::Response stream_source(AppState& state, const http::Request& request,
                             std::unique_ptr<EventSource> source, const EventStreamOptions& options);

/// Follows a channel along with all others. Events have ids: a client that was cut off sends the last one as
/// `Last-Event-ID`, as browsers do by themselves, and goes on behind it.
Result<http::Response, SubscribeError> stream_channel(AppState& state, const http::Request& request,
                                                      const std::string& channel,
                                                      const EventStreamOptions& options);

}  // namespace corvid::server
