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
  static const std::array<Field, 1> fields;
};
constexpr std::array<Field, 1> EventsQuery::fields{field<&EventsQuery::holder>("holder")};

class AgentEventWriter {
 public:
  AgentEventWriter(std::shared_ptr<AgentSession> session, std::shared_ptr<NativeBackend> backend,
                   std::shared_ptr<const EventStreams::Entry> entry)
      : session_(std::move(session)),
        backend_(std::move(backend)),
        entry_(std::move(entry)),
        reader_(session_->events()->subscribe().reader),
        was_running_(session_->running()) {}

  /// Returns when the client has gone, the agent has ended or the server stops.
  void write(http::BodyWriter& body, const CancelToken& gone, const CancelToken& server_stops) {
    const CancelToken over = gone.child();
    const auto end = [&] { over.cancel(); };
    const OnCancel at_stop(server_stops, end), at_end(backend_->closing(), end);
    if (!send(body, connected_event(was_running_))) return;
    while (!over.cancelled()) {
      const auto item = reader_.next_for(heartbeat_interval, over);
      if (item ? !pass_on(body, *item) : !over.cancelled() && !send(body, R"({"type":"heartbeat"})")) return;
    }
    if (!backend_->closing().cancelled()) return;
    session_->close();  // waits for the agent's last events
    while (const auto item = reader_.next(over))
      if (!pass_on(body, *item)) return;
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

  const std::shared_ptr<AgentSession> session_;
  const std::shared_ptr<NativeBackend> backend_;
  const std::shared_ptr<const EventStreams::Entry> entry_;
  SessionEvents::Reader reader_;
  const bool was_running_;
};

http::Response event_stream(std::function<void(http::BodyWriter&)> write, bool keep_alive) {
  return {.headers = {{"Content-Type", "text/event-stream"}, {"Cache-Control", "no-cache"}},
          .body = http::StreamBody{.write = std::move(write), .keep_alive = keep_alive}};
}

}  // namespace

http::Response open_agent_events(AppState& state, http::Request& request) {
  const auto query = TRY_OR_ANSWER(http::read_query<EventsQuery>(request));
  const std::string& id = request.parameters[0];
  const auto register_stream = [&] {
    return state.event_streams.add(EventStreamKind::agent, id,
                                   describe_stream_client(query.holder, request.headers));
  };
  const auto session = open_agent_session(state, id);
  if (!session) {
    // Browsers show nothing of an answer that is no event stream.
    const std::string& reason = session.error().message;
    log_warn("corvid::routes::agent", "agent event stream could not open the session",
             {{"session", id}, {"message", reason}});
    const std::string error = write_json(JsonObject{{"type", "startup_error"}, {"errorMessage", reason}});
    return event_stream(
        [error, entry = register_stream()](http::BodyWriter& body) {
          entry->touch();
          body.write(fmt::format("data: {}\n\n", error));
        },
        /*keep_alive=*/false);
  }
  const auto backend = (*session)->backend();
  if (!backend) return internal_error_response(backend.error());
  const auto writer = std::make_shared<AgentEventWriter>(*session, *backend, register_stream());
  return event_stream(
      [writer, gone = request.gone, &state](http::BodyWriter& body) {
        writer->write(body, gone, state.event_streams.ending());
      },
      /*keep_alive=*/true);
}

}  // namespace corvid::server
