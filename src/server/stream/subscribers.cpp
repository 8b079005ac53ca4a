#include "server/stream/subscribers.h"

#include <algorithm>

#include "base/time.h"

namespace corvid::server {

std::shared_ptr<const StreamSubscriberRegistry::Entry> StreamSubscriberRegistry::add(EventStreamKind kind,
                                                                                     std::string target,
                                                                                     StreamClient client) {
  const uint64_t id = state_.with([&](State& state) {
    state.streams.push_back({.id = ++state.last_id,
                             .kind = kind,
                             .target = std::move(target),
                             .client = std::move(client),
                             .times = {.opened_at = now_ms()}});
    return state.last_id;
  });
  return std::make_shared<const Entry>(*this, id);
}

StreamSubscriberRegistry::Entry::~Entry() {
  streams_.state_.with([&](State& state) {
    std::erase_if(state.streams, [&](const Stream& stream) { return stream.id == id_; });
  });
}

void StreamSubscriberRegistry::Entry::touch() const {
  streams_.state_.with([&](State& state) {
    StreamTimes& times = std::ranges::find(state.streams, id_, &Stream::id)->times;
    times.last_write_at = now_ms();
    if (!times.connected_at) times.connected_at = times.last_write_at;
  });
}

std::vector<StreamSubscriberRegistry::Stream> StreamSubscriberRegistry::list() const {
  return state_.with([](const State& state) { return state.streams; });
}

}  // namespace corvid::server
