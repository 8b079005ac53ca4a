// What waits to be sent to one client. Nobody who puts something in ever waits for the client.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "http/websocket.h"
#include "server/stream/frames.h"

namespace corvid::server {

class Outbox {
 public:
  /// The events of one subscription.
  struct Events {
    std::string channel;
    bool tells_gaps;
    size_t largest_backlog = SIZE_MAX;  // in bytes
    size_t waiting = 0;
    size_t waiting_bytes = 0;
    std::optional<uint64_t> missed_from = {};  // told as soon as there is room again
    uint64_t missed_to = 0;
  };

  /// An event. False when the client misses it: 256 of its subscription wait already, or its largest backlog,
  /// 1,024 frames in all, or 16 MiB of events.
  bool offer(const FrameText& frame, uint64_t seq, const std::shared_ptr<Events>& events);
  /// Takes back the events of a subscription that has ended: a busy terminal's would hold up all others.
  void take_back(const std::shared_ptr<Events>& events);
  /// Events that are kept elsewhere anyway go out whatever waits, as do answers.
  void send(std::vector<FrameText> frames);
  void send(std::string frame);
  /// Left out while 1,024 frames wait: the client wouldn't see it in time.
  void send_if_soon(std::string frame);

  /// Waits until so little waits that more may follow, or the connection ends. Who asks and never reads the
  /// answers would fill the memory. Others have to wait while the caller holds what is returned.
  [[nodiscard]] std::unique_lock<std::mutex> wait_for_room();

  /// Ends the connection in place of all that waits. Without a code it just ends.
  void cut_off(uint16_t code, std::string reason);
  /// Ends it behind what waits.
  void finish();
  bool ending() const;

  using Message = http::WebSocketMessage;
  /// The next message; nothing for now. The last is of kind `close`.
  std::optional<Message> take();
  /// Waits for it.
  Message next();
  /// `wake` is called when there is something after `take` had found nothing. It must not wait. Once this
  /// returns, the function before it isn't called any more.
  void on_change(std::function<void()> wake);
  void wake();

 private:
  struct Waiting {
    FrameText text;
    std::shared_ptr<Events> events;  // null for an answer
  };

  class Change;

  // With mutex_ held.
  void add(FrameText text, std::shared_ptr<Events> events = nullptr);
  void changed();
  bool has_room(const Events& events, size_t share) const;
  void tell_gaps();
  Message take_first();

  mutable std::mutex mutex_;
  std::condition_variable added_;
  std::condition_variable taken_;
  std::deque<Waiting> frames_;
  size_t bytes_ = 0;                             // of all that waits
  size_t event_bytes_ = 0;                       // of the events that were offered
  std::vector<std::shared_ptr<Events>> behind_;  // subscriptions that have missed something
  std::optional<Message> last_;
  bool asleep_ = false;  // until something is added
  bool wakes_ = false;   // what is being changed
  std::mutex waking_;    // held while `wake_` runs
  std::function<void()> wake_;
  std::mutex answering_;
};

}  // namespace corvid::server
