// What a client of the stream socket asks for.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "server/state.h"
#include "server/stream/hub.h"

namespace corvid::server {

/// The subscriptions of one connection. Belongs to one thread at a time.
class ClientFrames {
 public:
  ClientFrames(AppState& state, uint64_t connection, std::shared_ptr<Outbox> outbox)
      : state_(state), connection_(connection), outbox_(std::move(outbox)) {}
  /// Leaves all channels, as a client does that may come back.
  ~ClientFrames();

  /// Does what a frame says. One that can't be read is passed over.
  void handle(std::string_view text);

  void subscribe(const Json& frame);
  void unsubscribe(const Json& frame);
  void run_command(const Json& frame);
  void answer_ping(const Json& frame);

 private:
  AppState& state_;
  const uint64_t connection_;
  const std::shared_ptr<Outbox> outbox_;
  std::map<uint64_t, StreamHub::SharedChannel> channels_;  // by the client's own numbers
};

}  // namespace corvid::server
