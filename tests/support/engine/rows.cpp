// What a scripted engine can do: the commands that it knows, and the steps of its scripts.
#include <signal.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>

#include "support/engine/engine.h"

namespace corvid::test {
namespace {

using Engine = ScriptedEngine;

std::string text_of(const Json& json) {
  return std::string(json.as_string());
}

// ---- Commands, and the questions to the extension. Each returns the data of its response.

Json set_model(Engine& engine, const Json& command) {
  const Json &provider = command.at("provider"), &id = command.at("modelId");
  engine.session.add_entry("model_change", {{"provider", provider}, {"modelId", id}});
  return {{"provider", provider}, {"id", id}};
}

Json set_thinking_level(Engine& engine, const Json& command) {
  engine.session.add_entry("thinking_level_change", {{"thinkingLevel", command.at("level")}});
  return {{"level", command.at("level")}};
}

Json set_session_name(Engine& engine, const Json& command) {
  engine.session.add_entry("session_info", {{"name", command.at("name")}});
  // Goes out ahead of the response, since obey answers only after the row has returned.
  engine.send({{"type", "session_info_changed"}, {"name", command.at("name")}});
  return {{"name", command.at("name")}};
}

// Serves fork, clone and fork_branch alike; the entryId may be left out.
Json copy_session(Engine& engine, const Json& command) {
  engine.session.open_copy(string_member(command, "entryId").value_or(""));
  return {{"cancelled", false}};
}

Json begin_session(Engine& engine, const Json&) {
  engine.session.open_new();
  return {{"cancelled", false}};
}

Json switch_session(Engine& engine, const Json& command) {
  engine.session.open(text_of(command.at("sessionPath")));
  return {{"cancelled", false}};
}

Json navigate_tree(Engine& engine, const Json& command) {
  engine.session.go_back_to(text_of(command.at("targetId")));
  return {{"cancelled", false}};
}

Json abort_run(Engine& engine, const Json&) {
  // Cleared before the abort: a cancelled run leaves its queues alone, and a prompt that came
  // right after it would take up the old messages.
  Json forgotten = engine.clear_queue();
  engine.abort();
  return forgotten;
}

Json get_tools(Engine&, const Json&) {
  JsonArray tools;
  for (const char* name : {"read", "bash"})
    tools.push_back({{"name", name}, {"description", "A tool of the engine"}, {"active", true}});
  return tools;
}

// obey looks a command up here by its name and sends what the function returns as the data of the
// response. The functions must not answer by themselves, or the command would get two responses.
constexpr struct {
  std::string_view name;
  Json (*run)(Engine& engine, const Json& command);
} commands[] = {
    {"get_state", [](Engine& engine, const Json&) -> Json { return engine.session.state(); }},
    {"abort", abort_run},
    {"clear_queue", [](Engine& engine, const Json&) { return engine.clear_queue(); }},
    {"set_model", set_model},
    {"set_thinking_level", set_thinking_level},
    {"set_session_name", set_session_name},
    {"fork", copy_session},
    {"clone", copy_session},
    {"new_session", begin_session},
    {"switch_session", switch_session},
    {"get_session_stats", [](Engine&, const Json&) -> Json { return {{"cost", 0.003}}; }},
    // Of the extension.
    {"get_system_prompt",
     [](Engine&, const Json&) -> Json { return {{"systemPrompt", "You are scripted."}}; }},
    {"get_context_usage",
     [](Engine&, const Json&) -> Json {
       return {{"contextUsage", {{"percent", 1.5}, {"contextWindow", 200'000}, {"tokens", 3000}}}};
     }},
    {"get_tools", get_tools},
    {"set_tools",
     [](Engine& engine, const Json&) -> Json {
       // The tools asked for are ignored; the answer only names the present session.
       return {{"sessionId", engine.session.state().at("sessionId")}, {"recreated", false}};
     }},
    {"navigate_tree", navigate_tree},
    {"fork_branch", copy_session},
    {"abort_compaction", [](Engine&, const Json&) -> Json { return {{"cancelled", true}}; }},
};

// ---- Steps of scripts.

/// Text in which each character stands for one byte.
std::string bytes_of(const Json& text) {
  std::string bytes;
  const std::string characters = text_of(text);
  for (size_t i = 0; i < characters.size(); ++i) {
    // Unsigned, so that bytes from 0x80 up do not compare as negative numbers.
    const unsigned char c = characters[i];
    // Characters up to U+00FF take at most two bytes of UTF-8, and those two are folded into one.
    // For U+00E9, stored as C3 A9, (0xC3 & 3) << 6 is 0xC0, and with 0x29 that gives 0xE9. Higher
    // characters do not fit this scheme.
    bytes += static_cast<char>(c < 0x80 ? c : (c & 3) << 6 | (characters.at(++i) & 0x3F));
  }
  return bytes;
}

void write_bytes(Engine& engine, const Scene& scene, const Json& text) {
  // No newline is added, so a script can send half a line or bytes that are not valid text.
  if (scene.for_extension)
    engine.control.send(bytes_of(text));
  else
    engine.write(bytes_of(text));
}

void write_long_line(Engine& engine, const Scene&, const Json& size) {
  const std::string_view begin = R"({"type":"long","text":")", end = R"("})";
  std::string line(begin);
  // The size counts the whole line without its newline: for 100, the opening of 23 characters is
  // filled up with 75 x to 98, and the end adds 2. Below 25 the opening itself would be cut.
  line.resize(size.to_number<size_t>() - end.size(), 'x');
  engine.write(line.append(end) + "\n");
}

void write_errors(Engine&, const Scene&, const Json& size) {
  const std::string line(99, 'e');
  // Each line is 100 bytes with its newline, so the size is rounded up: 250 writes 300 bytes. Zero
  // writes nothing.
  for (auto left = size.to_number<int64_t>(); left > 0; left -= 100)
    std::fprintf(stderr, "%s\n", line.c_str());
}

EngineRun& run_of(const Scene& scene) {
  // Scenes of other commands and of the extension have no run, so steps such as say, call or
  // result throw there.
  if (!scene.run) throw std::runtime_error("only a prompt has a run");
  return *scene.run;
}

void finish_call(Engine& engine, const Scene& scene, const Json& result) {
  run_of(scene).finish_call(text_of(result));
  // What was said while the tool ran is handed over after its result, before the script's next
  // step. run_of has already thrown if there is no run.
  engine.steer(*scene.run);
}

void run_in_shell(Engine&, const Scene&, const Json& line) {
  // Blocks until the shell is done; a failure is only reported, and the script goes on.
  if (std::system(text_of(line).c_str()) != 0) std::fprintf(stderr, "failed: %s\n", text_of(line).c_str());
}

void turn_deaf(Engine& engine, const Scene&, const Json&) {
  // Holds for the whole process, and no step undoes it.
  signal(SIGTERM, SIG_IGN);
  engine.deaf = true;
}

// play looks a step up here by its name and passes on its value, so {"say": "hi"} calls the row
// "say" with "hi". The steps that wait are given the scene's token, so that an abort can end the
// waiting. The exit step uses _Exit, which runs no destructors or exit handlers.
constexpr struct {
  std::string_view name;
  void (*run)(Engine& engine, const Scene& scene, const Json& value);
} steps[] = {
    {"usual", [](Engine& engine, const Scene& scene, const Json&) { engine.obey(scene); }},
    {"answer", [](Engine& engine, const Scene& scene,
                  const Json& members) { engine.answer(scene, members.as_object()); }},
    {"wait", [](Engine& engine, const Scene& scene,
                const Json& name) { engine.script.wait_for(text_of(name), scene.cancel); }},
    {"say",
     [](Engine&, const Scene& scene, const Json& text) { run_of(scene).write("text", text_of(text)); }},
    {"think",
     [](Engine&, const Scene& scene, const Json& text) { run_of(scene).write("thinking", text_of(text)); }},
    {"more", [](Engine&, const Scene& scene, const Json& text) { run_of(scene).write_more(text_of(text)); }},
    {"call", [](Engine&, const Scene& scene,
                const Json& call) { run_of(scene).call(text_of(call.at("tool")), call.at("arguments")); }},
    {"result", finish_call},
    {"ask", [](Engine& engine, const Scene& scene,
               const Json& request) { engine.ask_user(request.as_object(), scene.cancel); }},
    {"send", [](Engine& engine, const Scene&, const Json& message) { engine.send(message); }},
    {"bytes", write_bytes},
    {"long_line", write_long_line},
    {"errors", write_errors},
    {"token",
     [](Engine& engine, const Scene&, const Json& token) { engine.control.use_token(text_of(token)); }},
    {"hang_up", [](Engine& engine, const Scene&, const Json&) { engine.control.hang_up(); }},
    {"shell", run_in_shell},
    {"deaf", turn_deaf},
    {"exit", [](Engine&, const Scene&, const Json& status) { std::_Exit(status.to_number<int>()); }},
};

void reply_to_prompt(Engine& engine, const Scene& scene) {
  // Read before anything is written, because the first write adds the new question to the session.
  // Only the first line is quoted: "a\nb" gives "a", and a text without a newline is taken whole.
  const std::string last = engine.session.last_text(), before = last.substr(0, last.find('\n'));
  // The response goes out before the first event of the run, which the write below sets off.
  engine.answer(scene, {{"data", {{"queued", false}}}});
  scene.run->write("text", "You said: " + text_of(scene.command.at("message")));
  // Continues the same text block, so the reply stays one block.
  if (!before.empty()) scene.run->write_more("\n\nBefore that came: " + before);
}

}  // namespace

void ScriptedEngine::obey(const Scene& scene) {
  // A prompt is answered inside reply_to_prompt, so it must not reach the answer below.
  if (scene.run) return reply_to_prompt(*this, scene);
  const auto type = string_member(scene.command, "type");
  // A command without a type matches no row, and so gets a successful answer with null data, like
  // an unknown one.
  const auto row = std::ranges::find_if(commands, [&](const auto& row) { return row.name == type; });
  // Whatever else there is to ask needs no data.
  answer(scene, {{"data", row == std::end(commands) ? nullptr : row->run(*this, scene.command)}});
}

void ScriptedEngine::play(const JsonArray& script_steps, const Scene& scene) {
  for (const Json& step : script_steps) {
    // Only the first member of a step counts, and each step needs at least one.
    const auto& [name, value] = *step.as_object().begin();
    const auto row =
        std::ranges::find(steps, std::string_view(name), [](const auto& row) { return row.name; });
    // Checked before the token, so a wrong name ends the process with status 2 even in a cancelled
    // scene.
    if (row == std::end(steps)) {
      std::fprintf(stderr, "no such step: %s\n", write_json(step).c_str());
      std::_Exit(2);
    }
    // Looked at between steps only; a step that has begun has to watch the token itself, as wait
    // and ask do.
    if (scene.cancel.cancelled()) return;
    row->run(*this, scene, value);
  }
}

}  // namespace corvid::test
