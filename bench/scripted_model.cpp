/*
 * Starts a model server as a child process, gives it its next answer over HTTP, and tells how much
 * processor time something took. The constructor returns once the child has printed its address,
 * so the URL can be used from then on. To measure curl, the answer is scripted first and fetched
 * after that, and the child times before and after are subtracted.
 */
#include "bench/scripted_model.h"

#include <sys/resource.h>

#include "base/queue.h"
#include "base/text.h"
#include "http/client.h"

namespace corvid::bench {
namespace {

double cpu_milliseconds(int who) {
  rusage usage{};
  getrusage(who, &usage);
  const auto milliseconds = [](const timeval& time) { return time.tv_sec * 1e3 + time.tv_usec / 1e3; };
  return milliseconds(usage.ru_utime) + milliseconds(usage.ru_stime);
}

}  // namespace

ScriptedModel::ScriptedModel() {
  const OneShot<std::string> address;
  const auto read_address = [=](std::string_view line) { address.set(std::string(trim(line))); };
  process_ =
      ChildProcess::start({.program = built_program("model-server")}, {.on_output = read_address}).value();
  (void)tasks_.start("model server", [this] { (void)process_->wait(tasks_.token()); });
  url_ = address.wait().value();
}

void ScriptedModel::say_next(const Json& part) const {
  const Json answer{{"parts", JsonArray{part}}};
  http::send({.method = "POST",
              .url = url_ + "/script",
              .body = std::make_shared<const std::string>(write_json(answer))},
             CancelToken::none())
      .value()
      .read_all(1 << 20)
      .value();
}

// The text goes out whole, with the size of a piece beside it: a count of 3 gives 15 letters and a
// piece of 5.
Json text_of_pieces(size_t count) {
  return {{"say", std::string(5 * count, 'x')}, {"piece", 5}};
}

double own_cpu_milliseconds() {
  return cpu_milliseconds(RUSAGE_SELF);
}

double receive_with_curl(const ScriptedModel& server, const Protocol& protocol, const Json& part) {
  server.say_next(part);
  // RUSAGE_CHILDREN counts only children that have ended and been waited for, so the model server,
  // which still runs, adds nothing to the difference.
  const double before = cpu_milliseconds(RUSAGE_CHILDREN);
  output_of("curl", {"-sfN", "-o", "/dev/null", "-d",
                     fmt::format(R"({{"model":"m","{}":[]}})", protocol.conversation),
                     fmt::format("{}{}", server.url(), protocol.path)});
  return cpu_milliseconds(RUSAGE_CHILDREN) - before;
}

}  // namespace corvid::bench
