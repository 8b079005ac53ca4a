// What clients send.
#include "base/text.h"
#include "http/body.h"
#include "http/multipart.h"
#include "http/query.h"
#include "http/range.h"
#include "http/url.h"
#include "http/websocket.h"
#include "http/wire.h"
#include "readers/readers.h"
#include "server/agent_commands.h"
#include "server/auth.h"
#include "server/stream/connection.h"
#include "server/stream/kind.h"
#include "tools/inputs.h"

namespace corvid::test {
namespace {

struct SomeQuery {
  std::optional<std::string> text;
  std::optional<uint64_t> number;
  static const FieldList fields;
};
// Ties the names in a query to the members: a goes to text and b to number.
constexpr Field some_query_fields[]{field<&SomeQuery::text>("a"), field<&SomeQuery::number>("b")};
constexpr FieldList SomeQuery::fields = some_query_fields;

void read_requests(std::string_view input) {
  static server::AppState state;
  state.password = "secret";
  http::Request request;
  http::RequestReader reader(request, 1 << 16);
  using Event = http::RequestReader::Event;
  // Several requests may follow each other in one input. A head alone needs nothing done, a
  // finished request goes through the calls below, and any other event ends the loop.
  for (Event event; (event = reader.read(input)) == Event::head || event == Event::done;) {
    if (event == Event::head) continue;
    (void)server::access_guard(state, request);
    (void)http::refuse_upgrade(request);
    (void)http::read_query<SomeQuery>(request);
    (void)http::read_body<ReplaceEditJson>(request);
    (void)http::answer_range(request, http::text_response(200, "0123456789"));
    (void)http::parse_url(request.path);
    // The reader was given this very request to fill, so both are cleared before the next one;
    // otherwise headers or body could carry over.
    request = {};
    reader.reset();
  }
}

void read_websocket(std::string_view input) {
  struct Listener final : http::WebSocketHandler {
    void opened(Socket&) override {}
    void receive(http::WebSocketMessage::Kind, std::string) override {}
    std::optional<http::WebSocketMessage> next() override { return std::nullopt; }
    bool ending() const override { return false; }
    void closed() override {}
  };
  http::WebSocket socket(std::make_shared<Listener>(), 1 << 16);
  for (const std::string_view part : split(input, part_separator)) {
    // Taken after each piece, so that output is also asked for while a message is incomplete.
    socket.put(part);
    (void)socket.take();
  }
}

void read_forms(std::string_view input) {
  // What stands before the separator is the Content-Type, the rest is the body. Without a
  // separator, find gives npos and the minimum makes the whole input the header.
  const size_t body = std::min(input.size(), input.find(part_separator));
  http::Request request;
  request.headers.set("Content-Type", std::string(input.substr(0, body)));
  // Skips the separator. With 5 bytes and none in them, body is 5 and the minimum of 5 and 6 keeps
  // substr from throwing; the form's body is then empty.
  request.body = input.substr(std::min(input.size(), body + 1));
  const auto form = http::read_form(request);
  if (!form) return;
  // Parts are cut out of the body, so none can be longer than it.
  for (const http::FormPart& part : *form)
    if (part.content.size() > request.body.size()) throw std::logic_error("a part larger than its form");
}

/// Has told all that there is to tell at once.
class QuietSource final : public server::EventSource {
  std::vector<Item> snapshot() override { return {{.payload = "1"}}; }
  void run(server::EventSink& sink, const CancelToken& /*cancel*/) override { sink.publish("2"); }
};

server::OpenedSource open_quietly(server::AppState& /*state*/, const std::string& id) {
  // Refusing an empty id lets an input reach the failed subscription as well as the good one.
  if (id.empty()) return std::unexpected(server::SubscribeError::unknown_channel());
  return std::make_unique<QuietSource>();
}

// Sends the payload back, so that JSON from the input also passes through the writing of answers.
std::optional<server::AgentAnswer> echo(server::AppState& /*state*/, const std::string& /*id*/,
                                        const Json& payload) {
  return server::AgentAnswer{.body = payload};
}

// The two kinds differ in how they resume, which budget they draw on and whether commands wait, so
// an input can reach either way by naming a or b.
constexpr server::ChannelKind quiet_kinds[] = {
    {.name = "a",
     .resume = server::ResumeMode::seq,
     .first_ring = 1024,
     .largest_ring = &server::RingBudgets::agent,
     .trimmed = 1,
     .open = open_quietly,
     .command = echo},
    {.name = "b",
     .resume = server::ResumeMode::version,
     .first_ring = 1024,
     .largest_ring = &server::RingBudgets::file,
     .tells_gaps = true,
     .open = open_quietly,
     .command = echo,
     .commands_wait = false},
};

/// Does at once what would run beside the connection.
struct PlainSocket final : http::WebSocketHandler::Socket {
  void wake() override {}
  // The work is over when start returns, so the frames it makes are there for the loop that asks
  // for them next. For the same reason wake has nothing to do.
  Result<> start(const char* /*name*/, std::move_only_function<void()> work) override {
    work();
    return {};
  }
};

void read_stream_frames(std::string_view input) {
  static server::AppState state;
  // A new hub for each input, so no channel or connection is left from the one before.
  state.streams = std::make_unique<server::StreamHub>(server::RingBudgets(), quiet_kinds);
  const auto outbox = std::make_shared<server::Outbox>();
  const auto number = state.streams->connect({}, outbox);
  PlainSocket socket;
  {
    // Lives in a block of its own, so that this hold on the connection is gone before the hub is
    // reset.
    const auto connection =
        std::make_shared<server::StreamConnection>(state, number.value(), outbox, CancelToken::none());
    connection->opened(socket);
    for (const std::string_view line : split(input, '\n')) {
      connection->receive(http::WebSocketMessage::Kind::text, std::string(line));
      // Emptied after every line. A frame may come without data; one that has data must be JSON.
      while (const auto frame = connection->next())
        if (frame->data && !parse_json(*frame->data)) throw std::logic_error("a frame that isn't JSON");
    }
    connection->closed();
  }
  state.streams.reset();
}

constexpr Reader rows[] = {
    {"forms", read_forms},
    {"requests", read_requests},
    {"stream-frames", read_stream_frames},
    {"websocket", read_websocket},
};

}  // namespace

const std::span<const Reader> request_readers = rows;

}  // namespace corvid::test
