/*
 * Looks up the `type` text of a JSON command in one constant table and runs the row's function
 * with the backend and the whole command. Both public functions use the same lookup, so what a
 * command does and whether it counts as writing to the conversation come from the same row.
 * Commands that need next to no work are answered by the small functions here.
 */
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

// Succeeds with JSON null as its data, so the sender gets an answer and no error.
Result<Json> answer_nothing(NativeBackend& /*backend*/, const Json& /*command*/) {
  return nullptr;
}

// The search goes from the top, so of two rows with one name only the first is ever reached. A row
// without a third value counts as writing nothing: a new command that changes the conversation has
// to say so here.
constexpr AgentCommand commands[] = {
    {"prompt", prompt_agent, Writes::to_conversation},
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
    {"compact", compact_session, Writes::to_conversation},
    {"set_auto_compaction", set_auto_compaction},
    {"navigate_tree", navigate_tree, Writes::to_conversation},
    {"fork", fork_session},
    {"clone", fork_session},
    {"set_session_name", set_session_name, Writes::to_conversation},
    {"set_model", set_model, Writes::to_conversation},
    {"set_thinking_level", set_thinking_level, Writes::to_conversation},
    {"get_tools", get_tools},
    {"set_tools", set_tools, Writes::to_conversation},
    {"bash", run_bash, Writes::to_conversation},
};

// Null when no row has the name. A row that is found stays valid as long as the program runs,
// since the table is constant.
const AgentCommand* find_row(std::string_view name) {
  const auto row = std::ranges::find(commands, name, &AgentCommand::name);
  return row == std::end(commands) ? nullptr : row;
}

}  // namespace

// A command without a `type`, or with an unknown one, counts as writing nothing.
bool writes_to_conversation(const Json& command) {
  const AgentCommand* row = find_row(text_member(command, "type").value_or(""));
  return row && row->writes == Writes::to_conversation;
}

Result<Json> run_agent_command(NativeBackend& backend, const Json& command) {
  const std::string name = text_member(command, "type").value_or("");
  const AgentCommand* row = find_row(name);
  // A missing `type` has become an empty name, which no row has, so it ends here too.
  if (!row) return fail("unknown command: {}", name);
  return row->run(backend, command);
}

}  // namespace corvid
