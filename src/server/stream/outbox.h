// What waits to be sent to one client. Nobody who puts something in ever waits for the client.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/cancel.h"
#include "http/websocket.h"
#include "server/stream/frames.h"

namespace corvid::server {

/// Counts the events of one subscription that wait.
using WaitingEvents = std::shared_ptr<std::atomic<size_t>>;

class Outbox {
 public:
  using Kind = http::WebSocket::Kind;

  /// An event. False when 256 of its subscription or 1,024 frames in all wait already.
  bool offer(const FrameText& frame, const WaitingEvents& waiting);
  /// Events that are kept elsewhere anyway go out whatever waits, as do answers.
  void send(std::vector<FrameText> frames);
  void send(std::string frame);
  /// A ping or pong. Left out while 1,024 frames wait: the client wouldn't see it in time.
  void send_control(Kind kind, std::string data = "");

  /// Waits until so little waits that more answers may follow, or the connection ends. Who asks and never
  /// reads the answers would fill the memory.
  void wait_for_room();

  /// Ends the connection in place of all that waits.
  void cut_off(uint16_t code, std::string reason);
  /// Ends it behind what waits.
  void finish();
  /// Fires at cut_off: give up what is being sent.
  const CancelToken& cut() const { return cut_; }

  struct Item {
    Kind kind;  // of `close`: the last, with a code unless the connection just ends
    FrameText text;
    uint16_t close_code = 0;
  };
  /// Waits for it.
  Item next();

 private:
  struct Waiting {
    Item item;
    WaitingEvents events;
  };

  // With mutex_ held.
  void add(Item item, WaitingEvents events = nullptr);

  std::mutex mutex_;
  std::condition_variable changed_;
  std::condition_variable taken_;
  std::deque<Waiting> frames_;
  size_t bytes_ = 0;  // of all that waits
  std::optional<Item> last_;
  const CancelToken cut_;
};

}  // namespace corvid::server
