// Events of a growing reply, of which the engine sends one for each piece, with all of the reply so far.
#pragma once

#include <chrono>
#include <functional>
#include <optional>

#include "base/json.h"

namespace corvid::server {

/// Once a reply is long, its pieces that come close together go on as one event: their cost must not grow
/// with the square of its length. For one thread.
class PieceJoiner {
 public:
  using Clock = std::chrono::steady_clock;

  explicit PieceJoiner(std::function<void(Json event)> tell) : tell_(std::move(tell)) {}

  /// Events go on in their order. `size` is that of the event's text.
  void take(Json event, size_t size);
  /// Tells what has waited long enough, and answers when to come again.
  Clock::time_point tell_in_time();
  void tell_all();

 private:
  bool join(Json& event);

  const std::function<void(Json event)> tell_;
  std::optional<Json> waiting_;
  Clock::time_point until_;
};

}  // namespace corvid::server
