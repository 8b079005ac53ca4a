// What it costs to receive a long reply: the provider beside curl, which only reads the bytes.
#include <fmt/core.h>
#include <sys/resource.h>

#include "ai/providers/http_provider.h"
#include "base/queue.h"
#include "base/task.h"
#include "base/text.h"
#include "http/client.h"
#include "os/process.h"

namespace corvid {
namespace {

double cpu_seconds(int who) {
  rusage usage{};
  getrusage(who, &usage);
  const auto seconds = [](const timeval& time) { return time.tv_sec + time.tv_usec / 1e6; };
  return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

long peak_kilobytes() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss;
}

/// The scripted server in a process of its own, so that its work isn't counted.
class Server {
 public:
  Server() {
    const OneShot<std::string> address;
    process_ = ChildProcess::start(
                   {.program = std::string(BIN_DIRECTORY) + "/model-server"},
                   {.on_output = [=](std::string_view line) { address.set(std::string(trim(line))); }})
                   .value();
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
  std::string_view messages;  // the member that holds the conversation
};

double receive(const Server& server, const Protocol& protocol) {
  const Model model{.id = "m",
                    .api = std::string(protocol.api),
                    .provider = "p",
                    .base_url = server.url(),
                    .max_tokens = 1000};
  const ProviderContext context{
      .messages = {std::make_shared<const AgentMessage>(UserMessage{.content = SharedText("Hello")})}};
  const double before = cpu_seconds(RUSAGE_SELF);
  auto stream = new_http_provider(model.api, {.api_key = "k"})->stream(model, context, {});
  while (const auto event = stream.next_event())
    if (event->terminal() && event->message->stop_reason == StopReason::error)
      throw std::runtime_error(*event->message->error_message);
  return cpu_seconds(RUSAGE_SELF) - before;
}

double receive_with_curl(const Server& server, const Protocol& protocol) {
  const double before = cpu_seconds(RUSAGE_CHILDREN);
  const std::string body = fmt::format(R"({{"model":"m","{}":[]}})", protocol.messages);
  const auto result = run_process({.program = "curl",
                                   .arguments = {"-sfN", "-o", "/dev/null", "-d", body,
                                                 fmt::format("{}{}", server.url(), protocol.path)}},
                                  {}, CancelToken::none());
  if (result.value().exit_code != 0) throw std::runtime_error("curl failed");
  return cpu_seconds(RUSAGE_CHILDREN) - before;
}

void measure() {
  const Server server;
  const auto compare = [&](const Protocol& protocol, std::string_view what, const Json& part) {
    server.say_next(part);
    const double ours = receive(server, protocol);
    server.say_next(part);
    const double peer = receive_with_curl(server, protocol);
    fmt::print("{:20} {:32} {:.3f} s CPU, curl {:.3f} s, ratio {:.1f}, peak memory {} MB\n", protocol.api,
               what, ours, peer, ours / peer, peak_kilobytes() / 1024);
  };
  const Protocol protocols[] = {{model_api::anthropic_messages, "/v1/messages", "messages"},
                                {model_api::openai_completions, "/v1/chat/completions", "messages"},
                                {model_api::openai_responses, "/v1/responses", "input"}};
  for (const Protocol& protocol : protocols) {
    for (const int pieces : {100'000, 200'000})
      compare(protocol, fmt::format("{} pieces of text", pieces),
              {{"say", std::string(5 * static_cast<size_t>(pieces), 'x')}, {"piece", 5}});
    for (const int size : {500'000, 1'000'000})
      compare(protocol, fmt::format("{} bytes of arguments by 4", size),
              {{"call", "write"},
               {"arguments", fmt::format(R"({{"text":"{}"}})", std::string(static_cast<size_t>(size), 'x'))},
               {"piece", 4}});
  }
}

}  // namespace
}  // namespace corvid

int main() {
  corvid::measure();
}
