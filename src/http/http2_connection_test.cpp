#include "http/http2_connection.h"

#include <curl/curl.h>
#include <gmock/gmock.h>

#include <latch>

#include "base/log.h"
#include "base/queue.h"
#include "base/text.h"
#include "http/raw_client.h"
#include "http/server.h"
#include "os/descriptor.h"

namespace corvid::http {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::EndsWith;
using testing::Ge;
using testing::Le;
using testing::StartsWith;

void finish(CURLM* multi) {
  int running = 0;
  while (curl_multi_perform(multi, &running) == CURLM_OK && running > 0)
    curl_multi_poll(multi, nullptr, 0, 20, nullptr);  // it misses some of what arrives
}

// What curl gets when it asks for all of them at once, on one connection: "2 200 " and the body.
struct Question {
  std::string path;
  std::string body = {};  // of a POST
  bool head = false;
};
std::vector<std::string> ask(const Server& server, const std::vector<Question>& questions) {
  CURLM* const multi = curl_multi_init();
  curl_multi_setopt(multi, CURLMOPT_MAX_HOST_CONNECTIONS, 1L);
  std::vector<std::string> answers(questions.size());
  std::vector<CURL*> transfers;
  for (size_t i = 0; i < questions.size(); ++i) {
    CURL* const easy = transfers.emplace_back(curl_easy_init());
    curl_easy_setopt(easy, CURLOPT_URL, ("http://" + server.address() + questions[i].path).c_str());
    curl_easy_setopt(easy, CURLOPT_HTTP_VERSION,
                     i == 0 ? CURL_HTTP_VERSION_2_PRIOR_KNOWLEDGE : CURL_HTTP_VERSION_2_0);
    curl_easy_setopt(easy, CURLOPT_PIPEWAIT, 1L);
    curl_easy_setopt(easy, CURLOPT_PROXY, "");
    curl_easy_setopt(easy, CURLOPT_NOBODY, questions[i].head ? 1L : 0L);
    if (!questions[i].body.empty()) {
      curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE, static_cast<long>(questions[i].body.size()));
      curl_easy_setopt(easy, CURLOPT_POSTFIELDS, questions[i].body.data());
    }
    curl_write_callback const write = [](char* data, size_t, size_t size, void* answer) {
      static_cast<std::string*>(answer)->append(data, size);
      return size;
    };
    curl_easy_setopt(easy, CURLOPT_WRITEFUNCTION, write);
    curl_easy_setopt(easy, CURLOPT_WRITEDATA, &answers[i]);
    curl_multi_add_handle(multi, easy);
    // Only then does curl know that the connection takes more at once.
    if (i == 0 || i + 1 == questions.size()) finish(multi);
  }
  for (size_t i = 0; i < questions.size(); ++i) {
    long version = 0, status = 0;
    curl_easy_getinfo(transfers[i], CURLINFO_HTTP_VERSION, &version);
    curl_easy_getinfo(transfers[i], CURLINFO_RESPONSE_CODE, &status);
    answers[i].insert(0, fmt::format("{} {} ", version == CURL_HTTP_VERSION_2_0 ? "2" : "other", status));
    curl_multi_remove_handle(multi, transfers[i]);
    curl_easy_cleanup(transfers[i]);
  }
  curl_multi_cleanup(multi);
  return answers;
}

TEST(Http2Connection, AnswersSideBySideWhatCurlAsks) {
  constexpr int together = 20;
  std::latch all_there(together);
  FILE* file = std::tmpfile();
  const std::string content(3'000'000, 'f'), long_body(3'000'000, 'b');
  std::fwrite(content.data(), 1, content.size(), file);
  std::fflush(file);
  const auto descriptor = std::make_shared<const Descriptor>(dup(fileno(file)));
  const auto server = serve(
      [&](Request& request) -> Response {
        if (request.path == "/together") all_there.arrive_and_wait();
        if (request.path == "/file") return {.body = FileBody{descriptor, 1000, 2'900'000}};
        if (request.path == "/stream")
          return {.body = StreamBody{[](BodyWriter& writer) {
                    for (int i = 0; i < 3000; ++i) writer.write(std::string(1000, 's'));
                  }}};
        if (request.path == "/moved") return {302, {{"Location", std::string(80'000, '/')}}};
        if (request.path == "/socket") return {.body = WebSocketBody{}};
        return text_response(200, request.method + (request.body == long_body ? "whole" : request.body));
      },
      {.body_limit = long_body.size(),
       .immediate = [](const Request& request) { return request.path == "/at-once"; }});

  std::vector<Question> questions(1 + together, {"/together"});
  std::vector<std::string> expected(1 + together, "2 200 GET");
  questions[0].path = "/at-once";
  const std::pair<Question, std::string> others[] = {
      {{"/at-once", "a"}, "2 200 POSTa"},
      {{"/", long_body}, "2 200 POSTwhole"},  // both are longer than what is held of them together
      {{"/", long_body}, "2 200 POSTwhole"},
      {{.path = "/file", .head = true}, "2 200 "},
      {{.path = "/stream", .head = true}, "2 200 "},
      {{"/socket"}, "2 400 This address takes WebSocket connections only"},
  };
  for (const auto& [question, answer] : others) {
    questions.push_back(question);
    expected.push_back(answer);
  }
  EXPECT_EQ(ask(*server, questions), expected);

  const std::pair<Question, std::string> alone[] = {
      {{"/file"}, "2 200 " + content.substr(1000, 2'900'000)},
      {{"/stream"}, "2 200 " + std::string(3'000'000, 's')},
      {{"/moved"}, "2 302 "},
      {{"/", long_body + "b"}, "2 413 Failed to buffer the request body: length limit exceeded"},
  };
  for (const auto& [question, answer] : alone)
    EXPECT_TRUE(ask(*server, {question})[0] == answer) << question.path;
  std::fclose(file);
}

// Frames as they stand on the wire, right or wrong

enum Type : uint8_t { data, headers, reset = 3, settings, ping = 6, go_away, window_update, continuation };
enum Flag : uint8_t { none = 0, end_stream = 1, end_headers = 4, both = 5 };

std::string big_endian(uint32_t value, size_t size) {
  std::string bytes;
  while (size-- > 0) bytes += static_cast<char>(value >> 8 * size);
  return bytes;
}

std::string frame(Type type, uint8_t flags, uint32_t stream, std::string_view payload = "") {
  return big_endian(payload.size(), 3)
      .append({static_cast<char>(type), static_cast<char>(flags)})
      .append(big_endian(stream, 4))
      .append(payload);
}

// Not compressed. Up to 126 bytes each.
std::string field(std::string_view name, std::string_view value) {
  std::string bytes(1, '\0');
  for (const std::string_view text : {name, value}) (bytes += static_cast<char>(text.size())) += text;
  return bytes;
}

std::string head(std::string_view path, std::string_view method = "GET") {
  return field(":method", method) + field(":scheme", "http") + field(":path", path) + field("host", "here");
}

uint32_t read_number(std::string_view bytes) {
  uint32_t value = 0;
  for (const unsigned char byte : bytes) value = value << 8 | byte;
  return value;
}

class FrameClient : public RawClient {
 public:
  explicit FrameClient(const Server& server) : RawClient(server.port()) {
    send(std::string(Http2Connection::preface) + frame(settings, none, 0));
  }

  /// The next answer that is whole, without its head. "reset 7" for a request that gets none, "bye 0" when no
  /// more are taken, "closed" at the end.
  std::string read_answer() {
    while (true) {
      const std::string begin = read(9);
      if (begin.size() < 9) return "closed";
      const std::string payload = read(read_number(begin.substr(0, 3)));
      const auto type = static_cast<Type>(begin[3]);
      std::string& body = bodies_[read_number(begin.substr(5))];
      if (type == go_away) return fmt::format("bye {}", read_number(payload.substr(4, 4)));
      if (type == reset) return fmt::format("reset {}", read_number(payload));
      if (type == data) body += payload;
      if ((type == data || type == headers) && begin[4] & end_stream) return std::exchange(body, "");
    }
  }

 private:
  std::map<uint32_t, std::string> bodies_;  // by stream
};

TEST(Http2Connection, TakesHeadsAsHttp1Does) {
  const auto server = serve([](Request& request) {
    return text_response(200, fmt::format("{} {} {} {}", request.headers.get("Host"), request.path,
                                          request.headers.get("Cookie"), request.headers.size()));
  });
  std::string many, large;
  for (int i = 0; i < 201; ++i) many += field("a", "b");
  for (int i = 0; i < 600; ++i) large += field("cookie", std::string(120, 'c'));
  const std::string start = field(":method", "GET") + field(":scheme", "http") + field(":path", "/");
  const std::pair<std::string, std::string> cases[] = {
      {field(":authority", "localhost:1") + head("/a?b"), "localhost:1 /a  1"},
      {head("/") + field("cookie", "a=1") + field("x", "") + field("cookie", "b=2"), "here / a=1; b=2 3"},
      {field(":method", "CONNECT") + field(":authority", "here"), "The request is malformed"},
      {head("/") + many, "The request's header fields are too large"},
      {head("/") + field("transfer-encoding", "chunked"), "reset 1"},
      {head("/") + field("x", "a\r\nb: c"), "reset 1"},
      {head("/") + field("host", "here"), "reset 1"},
      {start, "reset 1"},
  };
  FrameClient client(*server);
  uint32_t id = 1;
  for (const auto& [fields, answer] : cases) {
    client.send(frame(headers, both, id, fields));
    EXPECT_EQ(client.read_answer(), answer) << write_json(Json(fields.substr(0, 200)));
    id += 2;
  }
  client.send(frame(headers, end_stream, id, head("/")));
  for (size_t i = 0; i < large.size(); i += 16'000)
    client.send(
        frame(continuation, i + 16'000 < large.size() ? none : end_headers, id, large.substr(i, 16'000)));
  EXPECT_EQ(client.read_answer(), "The request's header fields are too large");
}

TEST(Http2Connection, CutsOffWhoOpensAndCancels) {
  std::atomic<int> running = 0, most = 0;
  const auto server = serve([&](Request& request) {
    most = std::max<int>(most, ++running);
    most.notify_all();
    request.gone.wait();
    --running;
    return text_response(200, "");
  });
  FrameClient client(*server);
  client.send(frame(headers, both, 1, head("/")));
  most.wait(0);  // on a busy machine all others may be cancelled before they run
  for (uint32_t id = 3; id < 4000; id += 2)
    client.send(frame(headers, both, id, head("/")) + frame(reset, none, id, big_endian(8, 4)));
  std::string answer;
  while ((answer = client.read_answer()).starts_with("reset")) {
  }
  EXPECT_THAT(answer, StartsWith("bye"));
  EXPECT_THAT(most, AllOf(Ge(1), Le(100)));
}

TEST(Http2Connection, HoldsLittleForAClientThatRepeatsItself) {
  const auto server = serve([](Request&) { return text_response(200, "served"); });
  FrameClient client(*server);
  const std::string kept = field("x", std::string(120, 'x')).replace(0, 1, "\x40");  // "\xbe" repeats it
  const auto open = [&](uint32_t id, const std::string& fields) {
    client.send(frame(headers, end_headers, id, head("/", "POST") + fields));
  };
  open(1, kept);
  for (uint32_t id = 3; id < 100; id += 2) open(id, std::string(150, '\xbe'));
  EXPECT_EQ(client.read_answer(), "reset 7") << "refused";
  for (uint32_t id = 1; id < 100; id += 2) client.send(frame(reset, none, id, big_endian(8, 4)));
  client.send(frame(headers, both, 101, head("/")));
  std::string answer;
  while ((answer = client.read_answer()) == "reset 7") {
  }
  EXPECT_EQ(answer, "served");
  open(103, std::string(16'000, '\xbe'));
  EXPECT_EQ(client.read_answer(), "closed");
}

TEST(Http2Connection, ForgetsWhatAnsweredRequestsHaveHeld) {
  const auto server = serve([](Request&) { return text_response(200, "served"); });
  FrameClient client(*server);
  const std::string kept = field("x", std::string(120, 'x')).replace(0, 1, "\x40");  // "\xbe" repeats it
  client.send(frame(headers, both, 1, head("/") + kept));
  EXPECT_EQ(client.read_answer(), "served");
  uint32_t id = 3;
  for (; id < 801; id += 2) {  // together more than all connections may hold
    client.send(frame(headers, both, id, head("/") + std::string(2500, '\xbe')));
    ASSERT_THAT(client.read_answer(), EndsWith("too large"));
  }
  // Nobody could hold that much any more.
  client.send(frame(headers, end_headers, id, head("/", "POST") + std::string(150, '\xbe')));
  client.send(frame(headers, both, id + 2, head("/")));
  EXPECT_EQ(client.read_answer(), "served");
}

TEST(Http2Connection, WhoMaySendLittleHasOneHandlerAtATime) {
  const CancelToken go_on;
  std::atomic<int> running = 0, most = 0;
  const auto server = serve(
      [&](Request& request) {
        most = std::max<int>(most, ++running);
        go_on.wait();
        --running;
        return text_response(200, request.path);
      },
      {.admit = [](Request& request) -> std::optional<Response> {
        request.body_limit = 10;
        return std::nullopt;
      }});
  FrameClient client(*server);
  for (const uint32_t id : {1, 3, 5, 7}) client.send(frame(headers, both, id, head(fmt::format("/{}", id))));
  client.send(frame(reset, none, 5, big_endian(8, 4)) + frame(ping, none, 0, "its time"));
  client.read_until("its time");
  go_on.cancel();
  for (const char* answer : {"/1", "/3", "/7"}) EXPECT_EQ(client.read_answer(), answer);
  EXPECT_EQ(most, 1);
}

TEST(Http2Connection, ASlowReaderHoldsUpOnlyItsAnswer) {
  constexpr size_t pieces = 2000, piece = 50'000;
  std::atomic<size_t> written = 0;
  const auto server = serve([&](Request& request) -> Response {
    if (request.path == "/brief") return text_response(200, "brief");
    return {.body = StreamBody{[&](BodyWriter& writer) {
              for (size_t i = 0; i < pieces && writer.write(std::string(piece, 'x')); ++i) written += piece;
            }}};
  });
  FrameClient client(*server);
  const std::string more = big_endian(1 << 30, 4);  // than the 65,535 bytes that may come at first
  client.send(frame(window_update, none, 0, more) + frame(headers, both, 1, head("/long")));
  client.send(frame(headers, both, 3, head("/brief")));
  EXPECT_EQ(client.read_answer(), "brief");
  EXPECT_LT(written, 1'000'000);
  client.send(frame(window_update, none, 1, more));
  EXPECT_EQ(client.read_answer().size(), pieces * piece);
}

TEST(Http2Connection, AnUploadGoesOnWhenACancelledOneHasMadeRoom) {
  const CancelToken leave;
  const auto server = serve(
      [&](Request&) {
        leave.wait();
        return text_response(200, "");
      },
      {.body_limit = 1'000'000});
  FrameClient client(*server);
  client.send(frame(settings, end_stream, 0));  // "understood", which lets 1 MB come at first
  const auto send_body = [&](uint32_t id, size_t pieces) {
    client.send(frame(headers, end_headers, id, head("/", "POST")));
    while (pieces-- > 0) client.send(frame(data, none, id, std::string(16'000, 'b')));
  };
  send_body(1, 50);
  client.send(frame(data, end_stream, 1));
  send_body(3, 40);
  client.send(frame(reset, none, 1, big_endian(8, 4)) + frame(ping, none, 0, "its time"));
  client.read_until("its time");
  leave.cancel();
  const std::string more = frame(window_update, none, 3, "size").substr(0, 9);
  EXPECT_THAT(client.read_until(more), EndsWith(more));
}

TEST(Http2Connection, OfUploadsAtTheSamePaceOneGoesOn) {
  const auto server = serve([](Request&) { return text_response(200, ""); }, {.body_limit = 1'000'000});
  FrameClient client(*server);
  client.send(frame(settings, end_stream, 0));  // "understood", which lets 1 MB come at first
  for (const uint32_t id : {1, 3}) client.send(frame(headers, end_headers, id, head("/", "POST")));
  for (int i = 0; i < 60; ++i)
    for (const uint32_t id : {3, 1}) client.send(frame(data, none, id, std::string(16'000, 'b')));
  client.send(frame(ping, none, 0, "its time"));
  const std::string received = client.read_until("its time");
  const auto more = [](uint32_t id) { return frame(window_update, none, id, "size").substr(0, 9); };
  EXPECT_TRUE(received.contains(more(1)));
  EXPECT_FALSE(received.contains(more(3)));
}

TEST(Http2Connection, FillsSilentStreamsAndEndsSilentRequests) {
  const auto silent = [](Request& request) -> Response {
    return {.body = StreamBody{[&](BodyWriter&) { request.gone.sleep_for(1h); }, true}};
  };
  const auto streams = serve(silent, {.patience = {.stream = 10ms}});
  FrameClient stream(*streams);
  stream.send(frame(headers, both, 1, head("/")));
  EXPECT_THAT(stream.read_until(":\n\n") + stream.read_until(":\n\n"), EndsWith(":\n\n"));

  const auto server = serve(silent, {.patience = {.idle = 300ms, .head = 10ms, .body = 10ms}});
  FrameClient client(*server);
  client.send(frame(headers, end_headers, 1, head("/", "POST")) + frame(data, none, 1, "b"));
  client.send(frame(headers, none, 3, head("/")));
  for (const std::string_view answer : {"reset 8", "reset 8", "bye 0", "closed"})
    EXPECT_EQ(client.read_answer(), answer);
}

TEST(Http2Connection, FinishesAnswersWhenTheServerStops) {
  const CancelToken goodbye;
  const auto server = serve([&](Request& request) -> Response {
    if (request.path == "/brief") return text_response(200, "brief");
    return {.body = StreamBody{[&](BodyWriter& writer) {
              writer.write("hello");
              goodbye.sleep_for(1h);
              writer.write(" and goodbye");
            }}};
  });
  FrameClient client(*server), idle(*server);
  client.send(frame(headers, both, 1, head("/")));
  client.read_until("hello");
  idle.send(frame(headers, both, 1, head("/brief")));
  EXPECT_EQ(idle.read_answer(), "brief");
  EXPECT_FALSE(server->drain(1ms));
  for (const std::string_view answer : {"bye 0", "closed"}) EXPECT_EQ(idle.read_answer(), answer);
  EXPECT_EQ(client.read_answer(), "bye 0");
  client.send(frame(headers, both, 3, head("/brief")));  // too late
  goodbye.cancel();
  for (const std::string_view answer : {" and goodbye", "closed"}) EXPECT_EQ(client.read_answer(), answer);
}

}  // namespace
}  // namespace corvid::http
