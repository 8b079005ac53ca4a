// A shell command that a person runs beside the conversation; the agent reads of it later.
#include "base/time.h"
#include "core/agent/commands.h"
#include "harness/session/messages.h"
#include "tools/shell.h"

namespace corvid {
namespace {

constexpr double timeout_seconds = 10;

}  // namespace

Result<Json> run_bash(NativeBackend& backend, const Json& command) {
  const std::string text = text_member(command, "command").value_or("");
  if (text.empty()) return fail("command is required");
  const auto run = run_shell_command(
      text, {.directory = backend.place().cwd, .timeout_seconds = timeout_seconds}, backend.closing());
  if (!run) return fail("{}", run.error().message);
  const std::string output =
      (run->truncated ? "[The beginning of the output was dropped]\n" : "") + run->output + run->errors;

  const int64_t now = now_ms();  // by which clients know the stored message again
  const JsonObject data{{"command", text}, {"output", output}, {"exitCode", run->exit_code}};
  TRY(backend.harness().append_message(std::make_shared<const AgentMessage>(CustomMessage{
      .role = std::string(custom_role::bash_execution), .data = SharedJson(Json(data)), .timestamp = now})));
  JsonObject message{{"role", custom_role::bash_execution}};
  backend.publish(JsonObject{{"type", "message_start"}, {"message", message}});
  for (const auto& [key, value] : data) message[key] = value;
  message["timestamp"] = now;
  backend.publish(JsonObject{{"type", "message_end"}, {"message", std::move(message)}});
  return JsonObject{{"output", output}, {"exitCode", run->exit_code}};
}

}  // namespace corvid
