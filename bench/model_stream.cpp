// What it costs to receive a long reply, beside curl, which only reads the bytes.
#include <sys/resource.h>

#include "ai/providers/http_provider.h"
#include "base/queue.h"
#include "base/task.h"
#include "base/text.h"
#include "bench/measurement.h"
#include "http/client.h"
#include "os/process.h"

namespace corvid::bench {
namespace {

/// Processor time of this process, or of the children that have ended.
double cpu_milliseconds(int who) {
  rusage usage{};
  getrusage(who, &usage);
  const auto milliseconds = [](const timeval& time) { return time.tv_sec * 1e3 + time.tv_usec / 1e3; };
  return milliseconds(usage.ru_utime) + milliseconds(usage.ru_stime);
}

/// The scripted model in a process of its own, so that its work isn't counted.
class ModelServer {
 public:
  ModelServer() {
    const OneShot<std::string> address;
    const auto read_address = [=](std::string_view line) { address.set(std::string(trim(line))); };
    process_ =
        ChildProcess::start({.program = built_program("model-server")}, {.on_output = read_address}).value();
    tasks_.start("model server", [this] { (void)process_->wait(tasks_.token()); });
    url_ = address.wait().value();
  }

  const std::string& url() const { return url_; }

  void say_next(const Json& part) const {
    const Json answer{{"parts", JsonArray{part}}};
    http::send({.method = "POST",
                .url = url_ + "/script",
                .body = std::make_shared<const std::string>(write_json(answer))},
               CancelToken::none())
        .value()
        .read_all(1 << 20)
        .value();
  }

 private:
  std::optional<ChildProcess> process_;
  std::string url_;
  TaskGroup tasks_;
};

struct Protocol {
  std::string_view api;
  std::string_view path;
  std::string_view conversation;  // the key that holds it
};
constexpr Protocol anthropic{model_api::anthropic_messages, "/v1/messages", "messages"};
constexpr Protocol completions{model_api::openai_completions, "/v1/chat/completions", "messages"};
constexpr Protocol responses{model_api::openai_responses, "/v1/responses", "input"};

double receive(const ModelServer& server, const Protocol& protocol, const Json& part) {
  server.say_next(part);
  const Model model{
      .id = "m", .api = std::string(protocol.api), .base_url = server.url(), .max_tokens = 1000};
  const double before = cpu_milliseconds(RUSAGE_SELF);
  auto stream = new_http_provider(model.api, {.api_key = "k"})->stream(model, {}, {});
  while (const auto event = stream.next_event())
    if (event->kind == AssistantEventKind::error) throw std::runtime_error(*event->message->error_message);
  return cpu_milliseconds(RUSAGE_SELF) - before;
}

double receive_with_curl(const ModelServer& server, const Protocol& protocol, const Json& part) {
  server.say_next(part);
  const double before = cpu_milliseconds(RUSAGE_CHILDREN);
  output_of("curl", {"-sfN", "-o", "/dev/null", "-d",
                     fmt::format(R"({{"model":"m","{}":[]}})", protocol.conversation),
                     fmt::format("{}{}", server.url(), protocol.path)});
  return cpu_milliseconds(RUSAGE_CHILDREN) - before;
}

Json text_of_pieces(size_t count) {
  return {{"say", std::string(5 * count, 'x')}, {"piece", 5}};
}

Figures measure_text(const Protocol& protocol) {
  const ModelServer server;
  const Json text = text_of_pieces(100'000);
  return {.ours = median(3, [&] { return receive(server, protocol, text); }),
          .peer = median(3, [&] { return receive_with_curl(server, protocol, text); })};
}

const Registration anthropic_reply({
    .name = "reply-anthropic",
    .work = "receiving 100,000 pieces of text by Anthropic Messages",
    .unit = "ms of CPU",
    .peer = "curl",
    .aim = {Aim::Kind::at_most_times_peer, 5},
    .measure = [] { return measure_text(anthropic); },
});

const Registration completions_reply({
    .name = "reply-completions",
    .work = "receiving 100,000 pieces of text by chat completions",
    .unit = "ms of CPU",
    .peer = "curl",
    .aim = {Aim::Kind::at_most_times_peer, 5},
    .measure = [] { return measure_text(completions); },
});

const Registration responses_reply({
    .name = "reply-responses",
    .work = "receiving 100,000 pieces of text by Responses",
    .unit = "ms of CPU",
    .peer = "curl",
    .aim = {Aim::Kind::at_most_times_peer, 5},
    .measure = [] { return measure_text(responses); },
});

const Registration growth({
    .name = "reply-growth",
    .work = "receiving 400,000 pieces of text",
    .unit = "ms of CPU",
    .peer = "half as many",
    .aim = {Aim::Kind::at_most_times_peer, 2.5},
    .measure =
        [] {
          const ModelServer server;
          const auto measure = [&](size_t count) {
            const Json text = text_of_pieces(count);
            return median(3, [&] { return receive(server, anthropic, text); });
          };
          return Figures{.ours = measure(400'000), .peer = measure(200'000)};
        },
});

const Registration arguments({
    .name = "reply-arguments",
    .work = "receiving a tool argument of 1 MB in pieces of 4 bytes",
    .unit = "ms of CPU",
    .aim = {Aim::Kind::at_most, 5000},
    .measure =
        [] {
          const ModelServer server;
          const std::string text = fmt::format(R"({{"text":"{}"}})", std::string(1'000'000, 'x'));
          const Json call{{"call", "write"}, {"arguments", text}, {"piece", 4}};
          return Figures{.ours = median(3, [&] { return receive(server, anthropic, call); })};
        },
});

}  // namespace
}  // namespace corvid::bench
