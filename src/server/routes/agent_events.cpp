// The events of an agent session as a server-sent event stream, for clients without a stream socket.
#include "base/log.h"
#include "core/agent/live_sessions.h"
#include "http/query.h"
#include "server/routes/agent.h"
#include "server/stream/agent_source.h"
#include "server/stream/event_stream.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;

// The longest single wait for an event; server_json tells clients the same number.
constexpr auto heartbeat_interval = 30s;

// What the session publishes, thinned, with a sign of life in between.
class AgentRecords final : public EventSource {
 public:
  // Subscribes before it makes the first event, so what is published in between already reaches
  // the subscription.
  AgentRecords(const AppState& state, const std::string& session_id)
      : events_(state.sessions->events(session_id)),
        subscription_(events_->subscribe()),
        first_event_(connected_event(state, session_id)) {}

  std::vector<Item> snapshot() override {
    std::vector<Item> items;
    items.push_back({.payload = first_event_});
    return items;
  }

  /// Returns when nobody works on the session any more.
  void run(EventSink& sink, const CancelToken& cancel) override {
    // Cancelled either by the client's token or by the end of the subscription. It is a token of
    // its own so that one wait can listen for both.
    const CancelToken over = cancel.child();
    const OnCancel at_end(subscription_.over, [&] { over.cancel(); });
    while (!cancel.cancelled()) {
      // Comes back empty for two reasons: over was cancelled, which ends the stream, or 30 seconds
      // went by, which sends a heartbeat.
      const auto item = subscription_.reader.next_for(heartbeat_interval, over);
      if (!item && over.cancelled()) return;  // all that was published before has been sent
      if (!item) sink.publish(R"({"type":"heartbeat"})");
      const auto* event = item ? std::get_if<SharedSessionEvent>(&*item) : nullptr;
      // Items that aren't session events, and events that the filter drops, send nothing.
      const auto json = event ? filter_agent_event((*event)->to_json()) : std::nullopt;
      if (json) sink.publish(write_json(*json));
    }
  }

 private:
  // Must stay above subscription_: members are built in this order, and the subscription is made
  // from it.
  const std::shared_ptr<SessionEvents> events_;
  SessionEvents::Subscription subscription_;
  const std::string first_event_;
};

// Browsers show nothing of an answer that is no event stream.
class StartupError final : public EventSource {
 public:
  explicit StartupError(std::string reason) : reason_(std::move(reason)) {}
  std::vector<Item> snapshot() override {
    std::vector<Item> items;
    items.push_back(
        {.payload = write_json(JsonObject{{"type", "startup_error"}, {"errorMessage", reason_}})});
    return items;
  }
  // The error in the snapshot is all there is to say, so there is nothing to wait for.
  void run(EventSink&, const CancelToken&) override {}

 private:
  const std::string reason_;
};

}  // namespace

http::Response open_agent_events(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<FollowerQuery>(request));
  const std::string& name = request.parameters[0];
  // Used for a working session and for a refusal alike, so both are event streams with the same
  // kind, target and holder.
  const auto answer = [&](std::unique_ptr<EventSource> source) {
    return stream_source(state, request, std::move(source),
                         {.kind = EventStreamKind::agent, .target = name, .holder = query.holder});
  };
  const auto refuse = [&](const std::string& reason) {
    log_warn("corvid::routes::agent", "agent event stream could not open the session",
             {{"session", name}, {"message", reason}});
    return answer(std::make_unique<StartupError>(reason));
  };
  const auto id = find_session_id(state, name);
  if (!id) return refuse(id.error().message);
  if (const auto woken = state.sessions->wake(*id); !woken) {
    // A quick session that can't be woken gets a plain status 500, while others get the reason as
    // a startup_error event.
    if (state.sessions->backend_kind(*id) == AgentBackendKind::quick)
      return internal_error_response(woken.error());
    return refuse(woken.error().message);
  }
  // Takes the id that was found, as the name in the path need not be the id itself.
  return answer(std::make_unique<AgentRecords>(state, *id));
}

}  // namespace corvid::server
