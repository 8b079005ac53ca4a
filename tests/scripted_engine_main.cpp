// The scripted engine as a program: CORVID_NIMBO_CLI names it where a test, or somebody who tries things
// by hand, has no real one.
#include <fmt/core.h>
#include <unistd.h>

#include <cstdlib>
#include <span>

#include "os/environment.h"
#include "os/path.h"
#include "support/engine/engine.h"

namespace corvid::test {
namespace {

constexpr std::string_view help =
    R"(Usage: scripted-engine --mode rpc --session FILE [--extension FILE] [--tools a,b | --no-tools]

A friendly engine: it answers every command, and each prompt with a short reply.
ENGINE_SCRIPT names a file with rows that say otherwise. Each is for one command:
  [{"at": "prompt", "do": [{"answer": {}}, {"say": "Let me see."}]}]

"at" is the type of a command, the method of a request to the extension, "start"
or "end" (of the input). What it does there:
  {"usual": true}               what a friendly engine does
  {"answer": {"data": 1}}       a response; {"success": false, "error": "no"}, {"id": "x"}
  {"wait": "NAME"}              until there is a file NAME beside the script
At a prompt, for which a run begins with the first of these:
  {"say": "Let me "}, {"more": "see."}, {"think": "Hm."}
  {"call": {"tool": "read", "arguments": {}}}, {"result": "what it gave"}
Anywhere:
  {"ask": {"method": "confirm", "title": "Sure?"}}   waits for the user's answer
  {"send": {"type": "x"}}       any other line
  {"bytes": "\u00ff\n"}         bytes as they are
  {"long_line": 16777216}, {"errors": 1000000}       so many bytes, there on standard error
  {"token": "wrong"}, {"hang_up": true}              on the extension's connection
  {"shell": "sleep 1000 &"}, {"deaf": true}, {"exit": 3}

Beside the script, SCRIPT.log tells how engines were started and what they were told.
)";

// The session is required. An empty extension means that none was given.
struct Arguments {
  std::string session, extension;
};

std::optional<Arguments> read_arguments(std::span<char*> given) {
  Arguments arguments;
  for (size_t i = 0; i < given.size(); ++i) {
    const std::string_view name = given[i];
    if (name == "--no-tools") continue;
    // Every option but --no-tools takes a value, so one that stands last without it is refused:
    // after "--session" alone, i equals the size.
    if (++i == given.size()) return std::nullopt;
    if (name == "--session")
      arguments.session = given[i];
    else if (name == "--extension")
      arguments.extension = given[i];
    else if (name != "--tools" && (name != "--mode" || given[i] != std::string_view("rpc")))
      return std::nullopt;
  }
  // The value of --tools is accepted and dropped, and --mode may only be rpc; neither is kept in
  // the result.
  return arguments.session.empty() ? std::nullopt : std::optional(arguments);
}

void record_start(const EngineScript& script, std::span<char*> arguments) {
  JsonObject environment;
  // Only variables of the program's own prefix are recorded; the rest of the environment stays out
  // of the log.
  for (const auto& [name, value] : current_environment())
    if (name.starts_with("CORVID_")) environment[name] = value;
  script.record({{"arguments", JsonArray(arguments.begin(), arguments.end())},
                 {"folder", absolute_normalized_path(".")},
                 {"environment", std::move(environment)}});
}

void play(ScriptedEngine& engine, std::string_view at) {
  // No client sent a command here, so one is made up with a null id, for steps that expect a
  // command to answer. Without steps for this moment nothing happens.
  const Json command = {{"type", at}, {"id", nullptr}};
  if (const auto steps = engine.script.take(at)) engine.play(*steps, {.command = command});
}

}  // namespace
}  // namespace corvid::test

int main(int count, char** values) {
  using namespace corvid::test;
  const std::span given(values + 1, count - 1);
  const auto arguments = read_arguments(given);
  if (!arguments) {
    // Wrong usage exits with 2, a failure while running with 1.
    fmt::print(stderr, "{}", help);
    return 2;
  }
  try {
    ScriptedEngine engine(arguments->session, !arguments->extension.empty());
    // Comes before the "start" steps, since these may hang or exit and the start would then go
    // unrecorded.
    record_start(engine.script, given);
    play(engine, "start");
    engine.work();
    play(engine, "end");
    while (engine.deaf) pause();
  } catch (const std::exception& error) {
    fmt::print(stderr, "scripted-engine: {}\n", error.what());
    // _Exit runs no destructors or exit handlers, so nothing waits here for work that is still
    // going on.
    std::_Exit(1);
  }
  // A run under way ends with it.
  std::_Exit(0);
}
