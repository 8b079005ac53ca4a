// The socket over which a page follows all that it shows.
#include "http/query.h"
#include "http/websocket.h"
#include "server/auth.h"
#include "server/routes/routes.h"
#include "server/stream/connection.h"

namespace corvid::server {
namespace {

http::Response open_stream(AppState& state, http::Request& request) {
  if (auto refused = http::refuse_upgrade(request)) return *std::move(refused);
  const auto query = TRY_OR_ANSWER(http::read_query<FollowerQuery>(request));

  const auto outbox = std::make_shared<Outbox>();
  const auto connection =
      state.streams->connect(describe_stream_client(query.holder, request.headers), outbox);
  if (!connection)
    return detailed_error_response(
        429, {{"error", "Too many stream connections for this page"}, {"code", "too_many_streams"}});
  return {.body = http::WebSocketBody{
              std::make_shared<StreamConnection>(state, *connection, outbox, end_of_login(state, request)),
              max_client_frame}};
}

constexpr Route rows[] = {
    {"GET", "/api/stream", open_stream},
};

}  // namespace

const std::span<const Route> stream_routes = rows;

}  // namespace corvid::server
