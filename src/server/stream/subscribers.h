// The open server-sent event streams: who follows what. The hub knows who does so over a stream socket.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/cancel.h"
#include "base/guarded.h"
#include "server/stream/client.h"

namespace corvid::server {

enum class EventStreamKind : uint8_t { agent, terminal, file_watch, auth };

class StreamSubscriberRegistry {
 public:
  struct Stream {
    uint64_t id;
    EventStreamKind kind;
    std::string target;  // what it follows
    StreamClient client;
    StreamTimes times;
  };

  /// One stream, for as long as this lives.
  class Entry {
   public:
    Entry(StreamSubscriberRegistry& streams, uint64_t id) : streams_(streams), id_(id) {}
    ~Entry();
    Entry(const Entry&) = delete;
    /// Something is being sent to the client.
    void touch() const;

   private:
    StreamSubscriberRegistry& streams_;
    const uint64_t id_;
  };
  std::shared_ptr<const Entry> add(EventStreamKind kind, std::string target, StreamClient client);

  /// In the order in which they were opened.
  std::vector<Stream> list() const;

  /// Tells all streams to end, and those that begin later.
  void end_all() { ending_.cancel(); }
  /// Fires then.
  const CancelToken& ending() const { return ending_; }

 private:
  struct State {
    std::vector<Stream> streams;
    uint64_t last_id = 0;
  };
  Guarded<State> state_;
  const CancelToken ending_;
};

}  // namespace corvid::server
