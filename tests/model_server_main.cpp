// The scripted model server as a program, for the browser tests, for measuring and for trying things by hand.
#include <fmt/core.h>
#include <signal.h>

#include "base/guarded.h"
#include "support/model_script.h"

namespace corvid::test {
namespace {

constexpr std::string_view help = R"(Usage: model-server [PORT]

Speaks the protocols of all model services on the loopback interface, and says
what its script tells it.

POST /script     the next answer, or a list of them:
  {"parts": [{"think": "Hm.", "signature": "s"},
             {"say": "Let me see.", "piece": 3},          bytes sent at once
             {"wait": "NAME"}, {"more": " It is here."},  goes on with the same block
             {"call": "read", "arguments": {"path": "a"}, "id": "1"},
             {"pause": 500}, {"raw": ": a comment\n\n"}, {"silence": true}, {"cut": true}],
   "ending": "length", "tokens": {"input": 9, "cached": 3, "output": 5}}
  {"status": 503, "headers": {"X-Name": "value"}, "body": "busy", "pause": 500}
POST /open/NAME  lets an answer go on that waits
POST /faults     from now on takes conversations that a real service would refuse
GET /requests    what models were asked so far
GET .../models   the models "a-model" and "b-model"
)";

Reply json_reply(const Json& json) {
  return {.headers = {{"Content-Type", "application/json"}}, .steps = {write_json(json) + "\n"}};
}

// Answers every request that reaches the server. The control paths change or show the state kept
// here; any other POST counts as a question to a model, is recorded and then goes to the script.
// The map of gates and the list of requests are reached only through with().
class Controls {
 public:
  Controls() {
    // The empty Say opens a block, for each More needs one to go on with. With 100 ms after each
    // of the eight words, this answer takes about 0.8 seconds.
    ModelReply reply{{Say{""}}};
    for (const char* word : {"I ", "have ", "no ", "script. ", "POST ", "one ", "to ", "/script."})
      reply.parts.insert(reply.parts.end(), {More{word}, std::chrono::milliseconds(100)});
    script_.set_last_answer(std::move(reply));
  }

  Reply operator()(const RecordedRequest& request) {
    const std::string_view target = request.target;
    if (target == "/script") return add_answers(request.body);
    // The lambda returns the array by value, so what is written out as JSON is a copy, and the
    // list is held no longer than the copying takes.
    if (target == "/requests") return json_reply(requests_.with([](const JsonArray& all) { return all; }));
    if (target == "/faults") {
      script_.allow_faults();
      return json_reply("taken");
    }
    // The control paths are compared before the method is looked at, so a GET opens a gate as
    // well. The six characters cut off are "/open/".
    if (target.starts_with("/open/")) {
      find_gate(std::string(target.substr(6))).open();
      return json_reply("opened");
    }
    if (target.ends_with("/models"))
      return json_reply({{"data", JsonArray{Json{{"id", "a-model"}}, Json{{"id", "b-model"}}}}});
    // All that isn't a POST by now gets the usage text, so a browser that looks at the bare
    // address learns what to do.
    if (request.method != "POST") return {.steps = {std::string(help)}};
    JsonObject headers;
    // Each line is used only for its name, up to the colon; the value comes from header(). A name
    // sent twice has one entry here.
    for (const std::string& line : request.header_lines)
      headers[line.substr(0, line.find(':'))] = request.header(line.substr(0, line.find(':')));
    // Recorded before the script is asked, so that GET /requests shows a question even while its
    // answer waits at a gate. A body that isn't JSON is kept as null.
    requests_.with([&](JsonArray& all) {
      all.push_back(
          {{"target", target}, {"headers", headers}, {"body", parse_json(request.body).value_or(nullptr)}});
    });
    return script_(request);
  }

 private:
  Gate find_gate(const std::string& name) {
    return gates_.with([&](auto& gates) { return gates[name]; });
  }

  Reply add_answers(std::string_view text) {
    const auto json = parse_json(text);
    if (!json) return {.status = 400, .steps = {json.error().message + "\n"}};
    // All answers are read before the first is added. If the second of three is wrong, the sender
    // gets a 400 and the script hasn't taken the first either.
    std::vector<ModelScript::Answer> answers;
    try {
      // A single object is treated as a list of one.
      for (const Json& answer : json->is_array() ? json->get_array() : JsonArray{*json})
        answers.push_back(read_answer(answer));
    } catch (const std::exception& error) {
      return {.status = 400, .steps = {fmt::format("no such answer: {}\n{}", error.what(), help)}};
    }
    for (auto& answer : answers) script_.add(std::move(answer));
    return json_reply("taken");
  }

  // These throw when something has the wrong type.
  static std::string text_at(const Json& json, std::string_view key) {
    // A missing member gives an empty text, which is why "id", "signature" and "ending" can be
    // left out.
    const Json* value = find_member(json, key);
    return value ? std::string(value->as_string()) : "";
  }
  static int64_t number_at(const Json& json, std::string_view key, int64_t usual) {
    const Json* value = find_member(json, key);
    return value ? value->as_int64() : usual;
  }

  ModelScript::Answer read_answer(const Json& json) {
    // Having "parts" makes it a model's answer. Without them it is a plain HTTP reply, which must
    // have a "status": at() throws if there is none, and add_answers() turns that into a 400.
    if (const Json* parts = find_member(json, "parts")) {
      ModelReply reply{.ending = text_at(json, "ending")};
      for (const Json& part : parts->as_array()) reply.parts.push_back(read_part(part));
      // Without "tokens" the reply keeps its usual numbers. With them, those left out are 0:
      // {"input": 9} means 9, 0 and 0.
      if (const Json* tokens = find_member(json, "tokens"))
        reply.tokens = {.input = number_at(*tokens, "input", 0),
                        .cached = number_at(*tokens, "cached", 0),
                        .output = number_at(*tokens, "output", 0)};
      return reply;
    }
    Reply reply{.status = static_cast<int>(json.at("status").as_int64())};
    if (const Json* headers = find_member(json, "headers"))
      for (const auto& header : headers->as_object())
        reply.headers.add(std::string(header.key()), std::string(header.value().as_string()));
    reply.steps = {std::chrono::milliseconds(number_at(json, "pause", 0)), text_at(json, "body")};
    return reply;
  }

  Part read_part(const Json& json) {
    // Without "piece" the limit is larger than any text, so all of it is sent at once.
    const size_t piece = static_cast<size_t>(number_at(json, "piece", INT64_MAX));
    // The first member names the kind, so it has to be written first: {"piece": 3, "say": "Hi"} is
    // refused as "unknown part piece".
    const std::string key(json.as_object().begin()->key());
    if (key == "say") return Say{text_at(json, key), piece};
    if (key == "think") return Think{text_at(json, key), piece, text_at(json, "signature")};
    if (key == "more") return More{text_at(json, key), piece};
    if (key == "call") {
      // Arguments given as a string are sent as they stand, so a script can also send some that
      // are broken or no JSON at all.
      const Json& arguments = json.at("arguments");
      return Call{text_at(json, key),
                  arguments.is_string() ? text_at(json, "arguments") : write_json(arguments), piece,
                  text_at(json, "id")};
    }
    if (key == "raw") return Raw{text_at(json, key)};
    if (key == "wait") return find_gate(text_at(json, key));
    if (key == "pause") return std::chrono::milliseconds(number_at(json, key, 0));
    if (key == "silence") return Silence();
    if (key == "cut") return Cut();
    throw std::runtime_error("unknown part " + key);
  }

  ModelScript script_;
  // A gate comes into being when its name is first used, be it by a script or by /open/. Copies of
  // a gate act as one, so find_gate() can return it by value.
  Guarded<std::map<std::string, Gate>> gates_;
  Guarded<JsonArray> requests_;
};

}  // namespace
}  // namespace corvid::test

int main(int argc, char** argv) {
  using namespace corvid::test;
  // Blocked before any thread starts, so that it waits for us.
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGINT);
  sigaddset(&signals, SIGTERM);
  sigprocmask(SIG_BLOCK, &signals, nullptr);

  // A given port that is 0 or no number, such as "abc", is refused like one argument too many; 0
  // is only for when none was given.
  const int port = argc > 1 ? std::atoi(argv[1]) : 0;
  if (argc > 2 || (argc > 1 && port <= 0)) {
    fmt::print(stderr, "{}", help);
    return 2;
  }
  // Must outlive the server, whose handler refers to it. Being declared first, it is destroyed
  // last.
  Controls controls;
  const ModelServer server([&](const RecordedRequest& request) { return controls(request); },
                           static_cast<uint16_t>(port));
  fmt::print("{}\n", server.url(""));
  // Into a pipe the line would otherwise stay in the buffer while main sleeps in sigwait(), and
  // whoever started the program would wait for the address in vain.
  std::fflush(stdout);
  int signal = 0;
  sigwait(&signals, &signal);
  return 0;
}
