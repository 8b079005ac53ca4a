#include "server/stream/event_stream.h"

#include "base/text.h"
#include "server/auth.h"

namespace corvid::server {
namespace {

using SharedEntry = std::shared_ptr<const StreamSubscriberRegistry::Entry>;

// Writes to the client itself.
class ClientSink final : public EventSink {
 public:
  ClientSink(http::BodyWriter& body, const StreamSubscriberRegistry::Entry& entry,
             const EventStreamOptions& options, const CancelToken& over)
      : body_(body), entry_(entry), options_(options), over_(over) {}

  void publish(std::string payload, ReplayPosition /*position*/, const std::function<void()>& told) override {
    told();
    entry_.touch();
    if (!body_.write(options_.fields(payload) + '\n')) over_.cancel();
  }
  using EventSink::publish;

 private:
  http::BodyWriter& body_;
  const StreamSubscriberRegistry::Entry& entry_;
  const EventStreamOptions& options_;
  const CancelToken over_;
};

// One client of a channel, for as long as this lives.
class Follower {
 public:
  explicit Follower(StreamHub& hub) : hub_(hub), listener_(hub.new_listener()) {}
  ~Follower() {
    if (channel_) hub_.leave(channel_, listener_, StreamHub::Farewell::may_return);
  }
  Follower(const Follower&) = delete;

  Result<void, SubscribeError> join(AppState& state, const std::string& name, std::string_view last_id) {
    auto joined = hub_.join(state, name, listener_, outbox, cursor_behind(name, last_id));
    if (joined && !*joined) {
      outbox = std::make_shared<Outbox>();  // without the word that the cursor is too old
      joined = hub_.join(state, name, listener_, outbox, {});
    }
    if (!joined) return std::unexpected(std::move(joined).error());
    channel_ = *std::move(joined);
    return {};
  }

  void write(http::BodyWriter& body, const StreamSubscriberRegistry::Entry& entry,
             const EventStreamOptions& options) {
    while (true) {
      const Outbox::Message message = outbox->next();
      if (message.kind == Outbox::Message::Kind::close) return;
      const auto event = read_event_frame(*message.data);
      // Whoever has missed something comes back for it.
      if (!event) return;
      entry.touch();
      const std::string fields = options.fields(event->payload);
      if (!body.write(fmt::format("id: {}.{}\n{}\n", channel_->created_at(), event->seq, fields))) return;
    }
  }

  std::shared_ptr<Outbox> outbox = std::make_shared<Outbox>();

 private:
  // An id names the channel as well: numbers of an earlier one say nothing about this one.
  StreamCursor cursor_behind(const std::string& name, std::string_view last_id) const {
    const auto channel = hub_.find(name);
    const size_t dot = last_id.find('.');
    if (!channel || dot == last_id.npos || last_id.substr(0, dot) != std::to_string(channel->created_at()))
      return {};
    const auto seq = parse_unsigned(last_id.substr(dot + 1));
    return seq ? StreamCursor{.position = *seq, .is_seq = true} : StreamCursor{};
  }

  StreamHub& hub_;
  const uint64_t listener_;
  StreamHub::SharedChannel channel_;
};

http::Response answer(std::function<void(http::BodyWriter&)> write) {
  return {.headers = {{"Content-Type", "text/event-stream"}, {"Cache-Control", "no-cache"}},
          .body = http::StreamBody{.write = std::move(write), .keep_alive = true}};
}

SharedEntry enter(AppState& state, const http::Request& request, const EventStreamOptions& options) {
  return state.stream_subscribers.add(options.kind, options.target,
                                      describe_stream_client(options.holder, request.headers));
}

}  // namespace

std::string EventStreamOptions::data_field(std::string_view payload) {
  return fmt::format("data: {}\n", payload);
}

http::Response stream_source(AppState& state, const http::Request& request,
                             std::unique_ptr<EventSource> source, const EventStreamOptions& options) {
  return answer([source = std::shared_ptr<EventSource>(std::move(source)),
                 entry = enter(state, request, options), options, gone = request.gone,
                 login_ends = end_of_login(state, request),
                 server_ends = state.stream_subscribers.ending()](http::BodyWriter& body) {
    const CancelToken over = gone.child();
    const auto end = [&] { over.cancel(); };
    const OnCancel at_end(server_ends, end), at_logout(login_ends, end);
    ClientSink sink(body, *entry, options, over);
    for (EventSource::Item& item : source->snapshot()) sink.publish(std::move(item.payload));
    if (!over.cancelled()) source->run(sink, over);
  });
}

Result<http::Response, SubscribeError> stream_channel(AppState& state, const http::Request& request,
                                                      const std::string& channel,
                                                      const EventStreamOptions& options) {
  const auto follower = std::make_shared<Follower>(*state.streams);
  if (auto joined = follower->join(state, channel, request.headers.get("Last-Event-ID")); !joined)
    return std::unexpected(std::move(joined).error());
  return answer([follower, entry = enter(state, request, options), options, gone = request.gone,
                 login_ends = end_of_login(state, request),
                 server_ends = state.stream_subscribers.ending()](http::BodyWriter& body) {
    const auto end = [&] { follower->outbox->finish(); };
    const OnCancel at_end(server_ends, end), at_logout(login_ends, end), at_leave(gone, end);
    follower->write(body, *entry, options);
  });
}

}  // namespace corvid::server
