// The events of an agent session as a server-sent event stream, for clients without a stream socket.
#include "base/log.h"
#include "core/agent/registry.h"
#include "http/query.h"
#include "server/agent_commands.h"
#include "server/routes/agent.h"
#include "server/stream/agent_source.h"

namespace corvid::server {
namespace {

using namespace std::chrono_literals;

constexpr auto heartbeat_interval = 30s;

struct EventsQuery {
  std::optional<std::string> holder;  // the page's own name for itself
  static const FieldList fields;
};
constexpr Field events_query_fields[]{field<&EventsQuery::holder>("holder")};
constexpr FieldList EventsQuery::fields = events_query_fields;

class AgentEventWriter {
 public:
  AgentEventWriter(const AppState& state, const std::string& session_id,
                   std::shared_ptr<const EventStreams::Entry> entry)
      : server_stops_(state.event_streams.ending()),
        entry_(std::move(entry)),
        events_(state.agents->events(session_id)),
        subscription_(events_->subscribe()),
        first_event_(connected_event(state, session_id)) {}

  /// Returns when the client has gone, nobody works on the session any more or the server stops.
  void write(http::BodyWriter& body, const CancelToken& gone) {
    const CancelToken over = gone.child();
    const auto end = [&] { over.cancel(); };
    const OnCancel at_stop(server_stops_, end), at_end(subscription_.over, end);
    bool is_open = send(body, first_event_);
    while (is_open) {
      const auto item = subscription_.reader.next_for(heartbeat_interval, over);
      if (!item && over.cancelled()) return;  // all that was published before has been sent
      is_open = item ? pass_on(body, *item) : send(body, R"({"type":"heartbeat"})");
    }
  }

 private:
  bool send(http::BodyWriter& body, std::string_view json) const {
    entry_->touch();
    return body.write(fmt::format("data: {}\n\n", json));
  }

  bool pass_on(http::BodyWriter& body, const Broadcast<SharedSessionEvent>::Item& item) const {
    const auto* event = std::get_if<SharedSessionEvent>(&item);
    if (!event) entry_->touch();  // the client is slow, and goes on with what is left
    const auto json = event ? filter_agent_event((*event)->to_json()) : std::nullopt;
    return !json || send(body, write_json(*json));
  }

  const CancelToken server_stops_;
  const std::shared_ptr<const EventStreams::Entry> entry_;
  const std::shared_ptr<SessionEvents> events_;
  SessionEvents::Subscription subscription_;
  const std::string first_event_;
};

// Browsers show nothing of an answer that is no event stream.
http::Response answer_startup_error(const std::string& session_id, const std::string& reason,
                                    std::shared_ptr<const EventStreams::Entry> entry) {
  log_warn("corvid::routes::agent", "agent event stream could not open the session",
           {{"session", session_id}, {"message", reason}});
  const std::string error = data_event({{"type", "startup_error"}, {"errorMessage", reason}});
  return event_stream(
      [error, entry = std::move(entry)](http::BodyWriter& body) {
        entry->touch();
        body.write(error);
      },
      /*keep_alive=*/false);
}

}  // namespace

http::Response open_agent_events(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<EventsQuery>(request));
  const std::string& name = request.parameters[0];
  const auto register_stream = [&] {
    return state.event_streams.add(EventStreamKind::agent, name,
                                   describe_stream_client(query.holder, request.headers));
  };
  const auto id = find_session_id(state, name);
  if (!id) return answer_startup_error(name, id.error().message, register_stream());
  if (const auto woken = wake_agent(state, *id); !woken) {
    if (session_backend_kind(state, *id) == AgentBackendKind::quick)
      return internal_error_response(woken.error());
    return answer_startup_error(name, woken.error().message, register_stream());
  }
  const auto writer = std::make_shared<AgentEventWriter>(state, *id, register_stream());
  return event_stream([writer, gone = request.gone](http::BodyWriter& body) { writer->write(body, gone); },
                      /*keep_alive=*/true);
}

}  // namespace corvid::server
