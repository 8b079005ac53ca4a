#include "core/agent/commands.h"

#include <algorithm>

#include "core/agent/state.h"

namespace corvid {
namespace {

Result<Json> get_state(NativeBackend& backend, const Json& /*command*/) {
  return backend_state_json(backend, SystemPrompt::shown);
}

Result<Json> get_commands(NativeBackend& /*backend*/, const Json& /*command*/) {
  return JsonObject{{"commands", JsonArray()}};
}

// What an interface asks for that is nothing to do here: neither can be stopped on its own.
Result<Json> answer_cancelled(NativeBackend& /*backend*/, const Json& /*command*/) {
  return JsonObject{{"cancelled", true}};
}

Result<Json> answer_nothing(NativeBackend& /*backend*/, const Json& /*command*/) {
  return nullptr;
}

constexpr AgentCommand commands[] = {
    {"prompt", prompt_agent},
    {"abort", abort_run},
    {"clear_queue", clear_queue},
    {"abort_bash", answer_cancelled},
    {"abort_compaction", answer_cancelled},
    {"extension_ui_input", answer_nothing},
    {"extension_ui_response", answer_nothing},
    {"get_state", get_state},
    {"reload", get_state},  // whoever passes it on has started the agent anew before
    {"get_session_stats", get_session_stats},
    {"get_last_assistant_text", get_last_assistant_text},
    {"get_commands", get_commands},
    {"compact", compact_session},
    {"set_auto_compaction", set_auto_compaction},
    {"navigate_tree", navigate_tree},
    {"fork", fork_session},
    {"clone", fork_session},
    {"set_session_name", set_session_name},
    {"set_model", set_model},
    {"set_thinking_level", set_thinking_level},
    {"get_tools", get_tools},
    {"set_tools", set_tools},
    {"bash", run_bash},
};

}  // namespace

Result<Json> run_agent_command(NativeBackend& backend, const Json& command) {
  const std::string name = text_member(command, "type").value_or("");
  const auto row = std::ranges::find(commands, name, &AgentCommand::name);
  if (row == std::end(commands)) return fail("unknown command: {}", name);
  return row->run(backend, command);
}

}  // namespace corvid
