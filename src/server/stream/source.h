// Where events come from and where they go. Neither knows what carries them to a page.
#pragma once

#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "base/cancel.h"

namespace corvid::server {

/// Where an event stands by its source's own measure: an offset, or a version.
using ReplayPosition = std::variant<uint64_t, std::string>;

/// A channel, which pages follow together and can come back to, or the event stream of one client.
class EventSink {
 public:
  virtual ~EventSink() = default;
  /// `payload` is JSON.
  virtual void publish(std::string payload, ReplayPosition position) = 0;
  void publish(std::string payload) { publish(std::move(payload), uint64_t{0}); }
};

class EventSource {
 public:
  virtual ~EventSource() = default;

  struct Item {
    std::string payload;  // JSON
    ReplayPosition position = uint64_t{0};
  };
  /// What a new listener has to know first. A channel asks while it holds its lock: nothing may be published
  /// from here.
  virtual std::vector<Item> snapshot() = 0;
  /// Publishes events until there are no more or the token fires.
  virtual void run(EventSink& sink, const CancelToken& cancel) = 0;
};

}  // namespace corvid::server
