// Where events come from and where they go. Neither knows what carries them to a page.
#pragma once

#include <cstdint>
#include <functional>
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
  /// `payload` is JSON. `told` is called in the moment from which on the event counts: who listens then has
  /// it, and who comes later has to learn it from the snapshot.
  virtual void publish(std::string payload, ReplayPosition position, const std::function<void()>& told) = 0;
  void publish(std::string payload, ReplayPosition position = uint64_t{0}) {
    publish(std::move(payload), std::move(position), [] {});
  }

  /// An event of something that grows, as it is told to clients who keep what they have.
  struct Growth {
    std::string news;
    std::function<std::string()> write_all;  // the payload for all others, at any time and from any thread
    size_t size;                             // about what that weighs
  };
  virtual void publish_growth(Growth growth) { publish(growth.write_all()); }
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
  /// What it follows is no more. Another may have taken its name, which whoever comes now wants to follow.
  virtual bool outdated() const { return false; }
};

}  // namespace corvid::server
