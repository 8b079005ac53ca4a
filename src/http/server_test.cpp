/*
 * Sends handwritten HTTP to a running server and compares the raw answers. Each test starts its
 * own server with a small handler and talks to it through `RawClient`, so a case can stop in the
 * middle of a request, go away or read slowly. Handlers run on other threads than the test, so
 * what they report comes back through atomics, a queue or one-shot values. Sleeps of an hour stand
 * for "until woken": a signal that gets lost shows as a hang.
 */
#include "http/server.h"

#include <gmock/gmock.h>

#include "base/log.h"
#include "base/queue.h"
#include "base/task.h"
#include "http/raw_client.h"
#include "os/descriptor.h"

namespace corvid::http {
namespace {

using namespace std::chrono_literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// The "?" and the last space are there even without a query or a body, so "GET /e" comes back as
// "GET /e? ".
Response echo(Request& request) {
  return text_response(200,
                       fmt::format("{} {}?{} {}", request.method, request.path, request.query, request.body));
}

TEST(Server, AnswersRequestsInOrderOnOneConnection) {
  for (const bool in_place : {true, false}) {
    const auto server = serve(echo, {.immediate = [=](const Request&) { return in_place; }});
    RawClient client(server->port());
    // Four whole requests and the beginning of a fifth go out together. The answers must keep
    // their order, whether the handler runs in place or on the task pool.
    client.send(
        "GET /a?x=1 HTTP/1.1\r\n\r\n"
        "POST /b HTTP/1.1\r\nContent-Length: 3\r\n\r\none"
        "HEAD /c HTTP/1.1\r\n\r\n"
        "POST /d HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n3\r\ntwo\r\n4\r\n+two\r\n0\r\nTrailer: "
        "1\r\n\r\nGET /e");
    EXPECT_EQ(client.read_answer(), "HTTP/1.1 200 OK\nGET /a?x=1 ");
    EXPECT_EQ(client.read_answer(), "HTTP/1.1 200 OK\nPOST /b? one");
    // "HEAD /c? " has 9 characters. The length is named but no body may follow, or the next answer
    // would begin with it.
    EXPECT_THAT(client.read_until("\r\n\r\n"), HasSubstr("Content-Length: 9\r\n"));
    EXPECT_EQ(client.read_answer(), "HTTP/1.1 200 OK\nPOST /d? two+two");
    client.send(" HTTP/1.1\r\nConnection: close\r\n\r\n");
    EXPECT_THAT(client.read_to_end(), EndsWith("\r\n\r\nGET /e? "));
  }
}

TEST(Server, RefusesBrokenRequests) {
  const auto server = serve(echo);
  const std::string filler(70'000, 'x');
  // The last request never ends its first line, so size alone must bring the 431. The endless
  // chunk extension is a 400 instead, since its head was already complete.
  const std::pair<std::string, std::string_view> cases[] = {
      {"\x16\x03\x01 no HTTP\r\n\r\n", "HTTP/1.1 400 "},
      {"GET http:/// HTTP/1.1\r\n\r\n", "HTTP/1.1 400 "},
      {"GET / HTTP/1.1\r\nHost: a\r\nHost: b\r\n\r\n", "HTTP/1.1 400 "},
      {"POST / HTTP/1.1\r\nContent-Length: 1\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n",
       "HTTP/1.1 400 "},
      {"POST / HTTP/1.1\r\nTransfer-Encoding: gzip\r\n\r\n", "HTTP/1.1 400 "},
      {"POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n1;" + filler, "HTTP/1.1 400 "},
      {"GET / HTTP/1.1\r\nCookie: " + filler + "\r\n\r\n", "HTTP/1.1 431 "},
      {"GET /" + filler, "HTTP/1.1 431 "},
  };
  for (const auto& [request, status] : cases) {
    RawClient client(server->port());
    client.send(request);
    // Reading to the end also shows that the server closes the connection after a refusal.
    EXPECT_THAT(client.read_to_end(), StartsWith(status)) << request.substr(0, 80);
  }
}

TEST(Server, TakesTheHostOfAWholeAddress) {
  const auto server = serve([](Request& request) {
    return text_response(200, fmt::format("{} {}", request.headers.get("Host"), request.path));
  });
  RawClient client(server->port());
  // The host in the request line wins over the Host field, and the scheme may be in capitals.
  // Blank lines before a request are skipped, and an address without a path gets "/".
  client.send(
      "\r\n\r\nGET http://evil.test/a HTTP/1.1\r\nHost: localhost\r\n\r\n"
      "GET HTTP://here:1?x HTTP/1.1\r\n\r\n");
  EXPECT_EQ(client.read_answer(), "HTTP/1.1 200 OK\nevil.test /a");
  EXPECT_EQ(client.read_answer(), "HTTP/1.1 200 OK\nhere:1 /");
}

TEST(Server, RefusesABodyWhileItIsStillBeingSent) {
  std::atomic<int> handled = 0;
  const auto server = serve([&](Request& request) { return ++handled, echo(request); },
                            {.body_limit = 100'000, .admit = [](Request& request) -> std::optional<Response> {
                               if (request.path == "/closed") return text_response(403, "no");
                               // `admit` can lower the limit for a single request, below the
                               // 100,000 of the server.
                               if (request.path == "/narrow") request.body_limit = 1000;
                               return std::nullopt;
                             }});
  const std::string too_much(20'000'000, 'x');
  // The chunk sizes are hexadecimal: 1312D00 is 20,000,000 and 3E9 is 1001, one byte more than
  // "/narrow" takes. A chunk is refused by its announced size.
  const std::pair<std::string, std::string_view> cases[] = {
      {"POST / HTTP/1.1\r\nContent-Length: 20000000\r\n\r\n", "413 Payload Too Large"},
      {"POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n1312D00\r\n", "413 Payload Too Large"},
      {"POST /narrow HTTP/1.1\r\nContent-Length: 1001\r\n\r\n", "413 Payload Too Large"},
      {"POST /narrow HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n3E9\r\n", "413 Payload Too Large"},
      {"POST /closed HTTP/1.1\r\nContent-Length: 20000000\r\n\r\n", "403 Forbidden"},
  };
  for (const auto& [head, status] : cases) {
    RawClient client(server->port());
    // The client must be able to send all 20 MB although the answer is known after the head. If
    // the server closed with unread bytes, a reset could reach the client before it has read the
    // status.
    EXPECT_TRUE(client.send(head + too_much));
    EXPECT_THAT(client.read_to_end(), StartsWith(fmt::format("HTTP/1.1 {}\r\n", status)));
  }
  EXPECT_EQ(handled, 0);

  RawClient client(server->port());
  // A body of exactly the limit is still taken. The refused request below gets its 403 in place of
  // "100 Continue", so its body never has to be sent.
  client.send("POST / HTTP/1.1\r\nContent-Length: 100000\r\nExpect: 100-continue\r\n\r\n");
  EXPECT_EQ(client.read_until("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
  client.send(std::string(100'000, 'x'));
  EXPECT_THAT(client.read_answer(), StartsWith("HTTP/1.1 200 OK\nPOST /? xxx"));
  client.send("POST /closed HTTP/1.1\r\nContent-Length: 100000\r\nExpect: 100-continue\r\n\r\n");
  EXPECT_THAT(client.read_to_end(), StartsWith("HTTP/1.1 403 Forbidden\r\n"));
}

TEST(Server, TellsTheHandlerThatItsClientHasGone) {
  Queue<std::string> woken;
  const auto server = serve([&](Request& request) -> Response {
    if (request.path == "/stream")
      return {.body = StreamBody{[&](BodyWriter& writer) {
                writer.write("begin");
                request.gone.sleep_for(1h);
                // With the client gone, `write` must return false; "still there" would fail the
                // test.
                woken.push(writer.write("more") ? "still there" : "stream");
              }}};
    request.gone.sleep_for(1h);
    woken.push("handler");
    return echo(request);
  });
  {
    RawClient waits(server->port());
    waits.send("GET / HTTP/1.1\r\n\r\n");
  }
  EXPECT_EQ(woken.pop(), "handler");
  {
    RawClient reads(server->port());
    reads.send("GET /stream HTTP/1.1\r\n\r\n");
    // Waiting for "begin" makes sure that the stream is under way when the client leaves at the
    // end of this block.
    reads.read_until("begin");
  }
  EXPECT_EQ(woken.pop(), "stream");
}

TEST(Server, ASlowReaderSlowsItsWriter) {
  // The handler offers 100 MB in all. The 30 MB are room for what the buffers between it and the
  // client may hold.
  constexpr size_t pieces = 2000, piece = 50'000, buffers = 30'000'000;
  std::atomic<size_t> written = 0;
  const auto server = serve([&](Request&) -> Response {
    return {.body = StreamBody{[&](BodyWriter& writer) {
              for (size_t i = 0; i < pieces && writer.write(std::string(piece, 'x')); ++i) written += piece;
            }}};
  });
  RawClient client(server->port());
  // HTTP/1.0 knows no chunks, so the bytes after the head are just those of the handler and can be
  // counted.
  client.send("GET / HTTP/1.0\r\n\r\n");
  client.read_until("\r\n\r\n");
  size_t read = 0;
  while (const size_t size = client.read(200'000).size()) {
    read += size;
    // Without back pressure the handler would run far ahead of the reader and break this bound.
    ASSERT_LT(written, read + buffers);
  }
  EXPECT_EQ(read, pieces * piece);
}

TEST(Server, FillsSilentStreamsAndClosesSilentConnections) {
  const auto silent = [](Request& request) -> Response {
    return {.body = StreamBody{[&](BodyWriter&) { request.gone.sleep_for(1h); }, true}};
  };
  const auto streams = serve(silent, {.patience = {.stream = 10ms}});
  RawClient stream(streams->port());
  stream.send("GET / HTTP/1.1\r\n\r\n");
  // A comment is a chunk of three bytes: a colon and two line feeds. Two in a row show that the
  // timer starts again after the first.
  EXPECT_THAT(stream.read_until("3\r\n:\n\n\r\n3\r\n:\n\n\r\n"), HasSubstr("\r\n\r\n3\r\n"));

  const auto server = serve(echo, {.patience = {.idle = 10ms, .head = 10ms, .body = 10ms}});
  // Each beginning stops where another limit counts: before the first byte, inside the head and
  // inside the body. The server closes all three without an answer.
  for (const std::string_view begun :
       {"", "GET / HTTP/1.1\r\n", "POST / HTTP/1.1\r\nContent-Length: 2\r\n\r\n1"}) {
    RawClient client(server->port());
    client.send(begun);
    EXPECT_EQ(client.read_to_end(), "");
  }
}

TEST(Server, SendsPartsOfFiles) {
  FILE* file = std::tmpfile();
  std::string content(3'000'000, ' ');
  // Each byte follows from its position, so a part taken a little off its place differs.
  for (size_t i = 0; i < content.size(); ++i) content[i] = static_cast<char>(i * i >> 7);
  std::fwrite(content.data(), 1, content.size(), file);
  // The server reads through the descriptor and would miss what still lies in the buffer of
  // `file`.
  std::fflush(file);
  // `dup` gives the server a descriptor of its own, apart from the one that `fclose` closes.
  const auto descriptor = std::make_shared<const Descriptor>(dup(fileno(file)));
  const auto server =
      serve([&](Request&) -> Response { return {.body = FileBody{descriptor, 1000, 2'900'000}}; });
  RawClient client(server->port());
  client.send("GET / HTTP/1.1\r\n\r\nGET / HTTP/1.1\r\n\r\n");
  // Both answers come from the same descriptor, so the second would fail if reading went on where
  // the first stopped. A plain comparison keeps a failure from printing megabytes.
  for (int i = 0; i < 2; ++i)
    EXPECT_TRUE(client.read_answer() == "HTTP/1.1 200 OK\n" + content.substr(1000, 2'900'000));
  std::fclose(file);
}

TEST(Server, AnswersWhatAHandlerThrowsAndNeverForgesFields) {
  set_log_filter("off");
  const auto server = serve([](Request& request) -> Response {
    if (request.path == "/throw") throw std::runtime_error("a \"bad\" day");
    // Sent as it is, the line break would begin a second field. The server must answer 500
    // instead.
    return {.headers = {{"Location", "/\r\nSet-Cookie: forged"}}};
  });
  RawClient client(server->port());
  client.send("GET /throw HTTP/1.1\r\n\r\nGET / HTTP/1.1\r\n\r\n");
  EXPECT_EQ(client.read_answer(),
            "HTTP/1.1 500 Internal Server Error\n{\"error\":\"blocking task failed: a \\\"bad\\\" day\"}");
  EXPECT_THAT(client.read_answer(), StartsWith("HTTP/1.1 500 "));
}

TEST(Server, ServesOnAfterAnyException) {
  set_log_filter("off");
  // `immediate` is asked before any handler runs, so this exception doesn't take the way of a
  // handler's failure: the connection ends after the answer to "/a".
  const auto server = serve(echo, {.immediate = [](const Request& request) -> bool {
                              if (request.path == "/throw") throw std::runtime_error("no thread left");
                              return false;
                            }});
  // Connections go round at most four threads, so eight of them reach each thread at least twice.
  // A thread that the first exception had ended would leave the second client without an answer.
  for (int connection = 0; connection < 8; ++connection) {
    RawClient client(server->port());
    client.send("GET /a HTTP/1.1\r\n\r\nGET /throw HTTP/1.1\r\n\r\n");
    EXPECT_THAT(client.read_to_end(), EndsWith("GET /a? "));
  }
}

TEST(Server, DrainsWhileStreamsSayGoodbyeAndThenStops) {
  constexpr int streams = 100;
  const CancelToken goodbye;
  const auto server = serve(
      [&](Request& request) -> Response {
        if (request.path == "/health") return text_response(200, "well");
        return {.body = StreamBody{[&](BodyWriter& writer) {
                  writer.write("hello");
                  goodbye.sleep_for(1h);
                  writer.write("goodbye");
                }}};
      },
      {.immediate = [](const Request& request) { return request.path == "/health"; }});
  std::vector<std::unique_ptr<RawClient>> clients;
  for (int i = 0; i < streams; ++i) {
    clients.push_back(std::make_unique<RawClient>(server->port()));
    clients.back()->send("GET / HTTP/1.1\r\n\r\n");
    // Once "hello" has arrived, the handler is running and `drain` must count its stream as open.
    clients.back()->read_until("hello\r\n");
  }
  RawClient idle(server->port());
  idle.send("GET /health HTTP/1.1\r\n\r\n");
  EXPECT_EQ(idle.read_answer(), "HTTP/1.1 200 OK\nwell");
  // The streams still wait for `goodbye`, so this can't succeed, but it closes the idle
  // connection.
  EXPECT_FALSE(server->drain(1ms));
  EXPECT_EQ(idle.read_to_end(), "");
  goodbye.cancel();
  EXPECT_TRUE(server->stop(1h));
  // "goodbye" has 7 characters, and the chunk of length 0 after it shows that the stream ended
  // whole and wasn't cut.
  for (const auto& client : clients) EXPECT_EQ(client->read_to_end(), "7\r\ngoodbye\r\n0\r\n\r\n");
}

TEST(Server, LeavesAHandlerBehindThatDoesNotStop) {
  set_log_filter("off");
  struct Shared {
    OneShot<int> begun, go_on, ended;
  };
  // The handler outlives the server and perhaps the test's own variables, so it holds a share of
  // these.
  const auto shared = std::make_shared<Shared>();
  auto server = serve([shared](Request& request) {
    shared->begun.set(1);
    // Waits for no token, so `stop` can't wake it.
    shared->go_on.wait();
    return shared->ended.set(1), echo(request);
  });
  RawClient client(server->port());
  client.send("GET / HTTP/1.1\r\n\r\n");
  shared->begun.wait();
  EXPECT_FALSE(server->stop(1ms));
  EXPECT_EQ(client.read_to_end(), "");
  // The destructor must not wait for the handler that was given up: `go_on` is set only
  // afterwards, and both would wait forever.
  server = nullptr;
  shared->go_on.set(1);
  EXPECT_TRUE(shared->ended.wait());
}

TEST(Server, SaysWhyItCannotListen) {
  const auto server = serve(echo);
  EXPECT_THAT(server->address(), StartsWith("127.0.0.1:"));
  EXPECT_EQ(Server::start({.port = server->port()}).error().kind, ErrorKind::busy);
}

}  // namespace
}  // namespace corvid::http
