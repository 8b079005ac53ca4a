// The tools that every session has: rows of one table.
//
// A tool's file defines its row, with the function that runs a call beside it.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "agent/tool.h"
#include "os/environment.h"
#include "tools/environment.h"
#include "tools/inputs.h"

namespace corvid {

/// What the tools of one session share.
struct ExecutionToolContext {
  std::shared_ptr<HarnessEnv> env;
  double timeout_seconds = 120;  // of a shell command that names none
  /// What shell commands find in their environment of the session as it is just then.
  std::function<Environment()> session_variables = {};
};

struct BuiltinTool {
  std::string_view name;
  std::string_view description;  // for the model, as are the next two
  Json (*parameters)();
  ToolReach::Kind reach;
  bool constrained = false;  // services that can do so hold the model to the parameters
  /// Puts into the definition what depends on the session.
  void (*adapt)(Tool& definition, const ExecutionToolContext& context) = nullptr;

  std::string_view summary;                           // its line in the system prompt
  std::span<const std::string_view> guidelines = {};  // and what the prompt says on its use

  Json (*prepare)(Json arguments) = nullptr;  // see AgentTool
  AgentToolOutcome (*run)(const ExecutionToolContext& context, const Json& arguments,
                          const CancelToken& cancel, const ToolUpdateSink& on_update);
};

extern const BuiltinTool read_tool, bash_tool, edit_tool, write_tool, grep_tool, find_tool, ls_tool;

/// In the order in which models and people see them.
std::span<const BuiltinTool* const> builtin_tools();
/// Null when there is none of exactly that name.
const BuiltinTool* builtin_tool_by_name(std::string_view name);

SharedTool new_builtin_tool(const BuiltinTool& tool, const ExecutionToolContext& context);
std::vector<SharedTool> new_builtin_tools(const ExecutionToolContext& context);

/// An answer that is one text.
AgentToolResult text_result(std::string_view text, SharedJson details = {});
/// `return tool_failure("Path not found: " + path);`
std::unexpected<AgentLoopError> tool_failure(std::string message);
/// The same when the call's arguments are to blame.
std::unexpected<AgentLoopError> invalid_arguments(std::string message);

}  // namespace corvid
