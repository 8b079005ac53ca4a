// The commands that an agent session understands: rows of a table. To add one, add its row in
// commands.cpp, and its function where its subject is.
#pragma once

#include <string_view>

#include "core/agent/native_backend.h"

namespace corvid {

enum class Writes : uint8_t { nothing, to_conversation };

struct AgentCommand {
  std::string_view name;
  /// Gets the whole command, and answers its data.
  Result<Json> (*run)(NativeBackend& backend, const Json& command);
  Writes writes = Writes::nothing;
};

/// Or goes back in it: the agent must know all of it.
bool writes_to_conversation(const Json& command);

/// Does what the command's `type` says. Errors are sentences for whoever sent it.
Result<Json> run_agent_command(NativeBackend& backend, const Json& command);

// Queues and runs.
Result<Json> prompt_agent(NativeBackend& backend, const Json& command);
Result<Json> abort_run(NativeBackend& backend, const Json& command);
Result<Json> clear_queue(NativeBackend& backend, const Json& command);
Result<Json> run_bash(NativeBackend& backend, const Json& command);

// Model, thinking and tools.
Result<Json> set_model(NativeBackend& backend, const Json& command);
Result<Json> set_thinking_level(NativeBackend& backend, const Json& command);
Result<Json> get_tools(NativeBackend& backend, const Json& command);
Result<Json> set_tools(NativeBackend& backend, const Json& command);

// The conversation.
Result<Json> get_session_stats(NativeBackend& backend, const Json& command);
Result<Json> get_last_assistant_text(NativeBackend& backend, const Json& command);
Result<Json> compact_session(NativeBackend& backend, const Json& command);
Result<Json> set_auto_compaction(NativeBackend& backend, const Json& command);
Result<Json> navigate_tree(NativeBackend& backend, const Json& command);
Result<Json> fork_session(NativeBackend& backend, const Json& command);
Result<Json> set_session_name(NativeBackend& backend, const Json& command);

/// The model that a command names.
Result<Model> find_wanted_model(const AgentPaths& paths, const Json& command);

}  // namespace corvid
