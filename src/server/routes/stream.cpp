// The socket over which a page follows all that it shows.
#include "http/query.h"
#include "http/websocket.h"
#include "server/routes/routes.h"
#include "server/stream/connection.h"
#include "server/stream/hub.h"

namespace corvid::server {
namespace {

struct StreamQuery {
  std::optional<std::string> holder;  // the page's own name for itself
  static const FieldList fields;
};
constexpr Field stream_query_fields[]{field<&StreamQuery::holder>("holder")};
constexpr FieldList StreamQuery::fields = stream_query_fields;

// Counts a connection for as long as anyone may serve it: the upgrade can still fail.
struct Registration {
  StreamHub& hub;
  uint64_t connection;
  std::shared_ptr<Outbox> outbox;

  Registration(StreamHub& hub, uint64_t connection, std::shared_ptr<Outbox> outbox)
      : hub(hub), connection(connection), outbox(std::move(outbox)) {}
  Registration(const Registration&) = delete;
  ~Registration() { hub.disconnect(connection); }
};

http::Response open_stream(AppState& state, http::Request& request) {
  if (auto refused = http::refuse_upgrade(request)) return *std::move(refused);
  const auto query = TRY_OR_ANSWER(http::read_query<StreamQuery>(request));

  const auto outbox = std::make_shared<Outbox>();
  const auto connection =
      state.streams->connect(describe_stream_client(query.holder, request.headers), outbox);
  if (!connection)
    return detailed_error_response(
        429, {{"error", "Too many stream connections for this page"}, {"code", "too_many_streams"}});
  const auto registration = std::make_shared<Registration>(*state.streams, *connection, outbox);
  return {.body = http::WebSocketBody{
              .serve =
                  [&state, registration, gone = request.gone](http::WebSocket& socket) {
                    serve_stream_client(state, socket, registration->connection, registration->outbox, gone);
                  },
              .message_limit = max_client_frame}};
}

constexpr Route rows[] = {
    {"GET", "/api/stream", open_stream},
};

}  // namespace

const std::span<const Route> stream_routes = rows;

}  // namespace corvid::server
