/*
 * Reads commands as lines from standard input, records each one, and carries it out by the
 * script's steps or, where there are none, by the default behaviour. The reading thread only sorts
 * the commands; prompts, scripted steps and requests of the extension run as tasks, so more
 * commands can arrive meanwhile. The tasks meet in prompts_, which holds the queues and tells
 * whether a run is busy, in questions_, and in the lock around the output.
 */
#include "support/engine/engine.h"

#include <unistd.h>

#include "os/env_text.h"

namespace corvid::test {
namespace {

constexpr std::string_view extension_prefix = "/corvid-host ";

std::string text_of(const Json& command, std::string_view key) {
  return std::string(string_member(command, key).value_or(""));
}

std::optional<std::string> take_first(std::deque<std::string>& texts) {
  if (texts.empty()) return std::nullopt;
  std::string first = std::move(texts.front());
  texts.pop_front();
  return first;
}

}  // namespace

ScriptedEngine::ScriptedEngine(const std::string& session_file, bool has_extension)
    : script(env_text("ENGINE_SCRIPT")), session(session_file), has_extension_(has_extension) {}

void ScriptedEngine::work() {
  std::string begun;
  char buffer[65536];
  for (ssize_t size; (size = read(STDIN_FILENO, buffer, sizeof buffer)) > 0;) {
    std::string_view bytes(buffer, size);
    // A line may span several reads: "ab" and then "c\nd" gives take "abc\n" and keeps "d" in
    // begun. A last line without a newline is never carried out.
    for (size_t end; (end = bytes.find('\n')) != bytes.npos; bytes.remove_prefix(end + 1)) {
      begun += bytes.substr(0, end + 1);
      take(std::exchange(begun, {}));
    }
    begun += bytes;
  }
}

void ScriptedEngine::write(std::string_view bytes) {
  // Held until all bytes are out, as one write may take only a part, so that lines from different
  // tasks do not mix.
  const std::lock_guard lock(output_);
  for (ssize_t size; !bytes.empty(); bytes.remove_prefix(size))
    if ((size = ::write(STDOUT_FILENO, bytes.data(), bytes.size())) < 0) return;
}

void ScriptedEngine::take(const std::string& line) {
  script.record({{"line", line}});
  const Json command = parse_json(line).value_or(nullptr);
  const std::string type = text_of(command, "type");
  if (type == "prompt") return take_prompt(command);
  // Goes round the script and wakes the ask_user that waits under this id.
  if (type == "extension_ui_response")
    return questions_.with([&](auto& questions) { (void)questions[text_of(command, "id")].set(true); });
  const auto steps = script.take(type);
  if (!steps) return obey({.command = command});
  // They may wait, and other commands are carried out meanwhile.
  (void)tasks_.start("steps", [this, command, steps = *steps] {
    play(steps, {.command = command, .cancel = tasks_.token()});
  });
}

void ScriptedEngine::take_prompt(const Json& command) {
  const std::string text = text_of(command, "message");
  if (has_extension_ && text.starts_with(extension_prefix)) {
    // The prompt that carried the request is answered at once on the output; the request's own
    // answer follows over the control connection.
    answer({.command = command}, {});
    return take_extension_request(parse_json(text.substr(extension_prefix.size())).value());
  }
  const CancelToken cancel = tasks_.token().child();
  // Looking at busy and setting it happen under one lock, so of two prompts only one can start a
  // run and the other is queued.
  const bool starts = prompts_.with([&](Prompts& prompts) {
    if (!prompts.busy) {
      prompts.run = cancel;
      return prompts.busy = true;
    }
    (text_of(command, "streamingBehavior") == "steer" ? prompts.steering : prompts.follow_up).push_back(text);
    return false;
  });
  // The answer to this prompt is left to run_prompt, through its steps or obey.
  if (starts) return (void)tasks_.start("run", [this, command, cancel] { run_prompt(command, cancel); });
  answer({.command = command}, {{"data", {{"queued", true}}}});
  show_queues();
}

void ScriptedEngine::take_extension_request(const Json& request) {
  // Turns the request into the form of a command: {"id": 7, "method": "get_tools", "params": {}}
  // becomes {"type": "get_tools", "id": 7}. Params named type or id are overwritten.
  JsonObject command = request.at("params").as_object();
  command["type"] = request.at("method");
  command["id"] = request.at("id");
  (void)tasks_.start("extension", [this, command = Json(std::move(command))] {
    const Scene scene{.command = command, .cancel = tasks_.token(), .for_extension = true};
    if (const auto steps = script.take(text_of(command, "type")))
      play(*steps, scene);
    else
      obey(scene);
  });
}

void ScriptedEngine::run_prompt(const Json& command, const CancelToken& cancel) {
  // busy turns false before run.end has sent its last events, so the next run can get this far; it
  // must not mix its events with them.
  const std::lock_guard one(one_run_);
  EngineRun run(session, text_of(command, "message"), [this](const Json& event) { send(event); });
  const Scene scene{.command = command, .cancel = cancel, .run = &run};
  if (const auto steps = script.take("prompt"))
    play(*steps, scene);
  else
    obey(scene);
  while (const auto next = end_or_go_on(cancel)) {
    run.ask(*next);
    run.write("text", "Then you said: " + *next);
  }
  run.end(cancel.cancelled());
}

// From the moment when nothing more was said, a prompt starts a run of its own, which waits for this one.
std::optional<std::string> ScriptedEngine::end_or_go_on(const CancelToken& cancel) {
  // Steering goes before follow-ups, one message a call: with a steering and b following up, it
  // returns a, then b, then nothing. A cancelled run takes none and leaves the queues as they are.
  // Clearing busy under the same lock keeps a message from being queued just after the last look.
  auto next = prompts_.with([&](Prompts& prompts) -> std::optional<std::string> {
    std::optional<std::string> next;
    if (!cancel.cancelled()) next = take_first(prompts.steering);
    if (!cancel.cancelled() && !next) next = take_first(prompts.follow_up);
    prompts.busy = next.has_value();
    return next;
  });
  if (next) show_queues();
  return next;
}

void ScriptedEngine::steer(EngineRun& run) {
  // Takes all that waits to steer and leaves the follow-ups for the end of the run.
  while (const auto next = prompts_.with([](Prompts& prompts) { return take_first(prompts.steering); })) {
    show_queues();
    run.ask(*next);
  }
}

JsonObject ScriptedEngine::Prompts::queues() const {
  return {{"steering", JsonArray(steering.begin(), steering.end())},
          {"followUp", JsonArray(follow_up.begin(), follow_up.end())}};
}

void ScriptedEngine::show_queues() {
  // Under the lock, so that the newest state is also the last one shown.
  prompts_.with([&](const Prompts& prompts) {
    JsonObject event{{"type", "queue_update"}};
    for (const auto& queue : prompts.queues()) event.insert(queue);
    send(event);
  });
}

Json ScriptedEngine::clear_queue() {
  return prompts_.with([](Prompts& prompts) {
    const JsonObject forgotten = prompts.queues();
    prompts.steering.clear();
    prompts.follow_up.clear();
    return forgotten;
  });
}

void ScriptedEngine::abort() {
  // The token is copied out under the lock and fired outside it, so whatever wakes up can use the
  // prompts at once.
  prompts_.with([](const Prompts& prompts) { return prompts.run; }).cancel();
}

void ScriptedEngine::answer(const Scene& scene, const JsonObject& members) {
  JsonObject response{{"type", "response"}, {"id", scene.command.at("id")}, {"success", true}};
  // Given members replace the defaults, so a script can answer with success false or another id.
  for (const auto& member : members) response[member.key()] = member.value();
  if (scene.for_extension)
    control.send(write_json(response) + "\n");
  else
    send(response);
}

void ScriptedEngine::ask_user(const JsonObject& request, const CancelToken& cancel) {
  const std::string id = "question-" + random_hex(8);
  JsonObject event{{"type", "extension_ui_request"}, {"id", id}};
  for (const auto& member : request) event[member.key()] = member.value();
  // The entry is made before the question is sent, so that a quick answer finds it. The id is read
  // back from the event because the request may have brought its own.
  const auto answer =
      questions_.with([&](auto& questions) { return questions[std::string(event.at("id").as_string())]; });
  send(event);
  if (answer.wait(cancel)) send({{"type", "extension_ui_closed"}, {"id", event.at("id")}});
}

}  // namespace corvid::test
