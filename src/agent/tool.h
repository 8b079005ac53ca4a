// What the agent can do: the interface of every tool, whoever supplies it.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "agent/error.h"
#include "ai/content.h"
#include "ai/tool.h"
#include "ai/usage.h"
#include "base/cancel.h"
#include "base/result.h"
#include "base/shared_json.h"

namespace corvid {

/// What a call answered, in whole or so far.
struct AgentToolResult {
  std::optional<Usage> usage;
  std::vector<Content> content;               // texts and images
  std::vector<std::string> added_tool_names;  // tools that the call made available
  SharedJson details;                         // for people; null when there are none
  bool terminate = false;                     // the run ends when every call of a reply asks for it
};

using AgentToolOutcome = Result<AgentToolResult, AgentLoopError>;

/// Takes what a running call can show already. Safe from any thread until the call has returned;
/// what comes later is dropped.
using ToolUpdateSink = std::function<void(const AgentToolResult&)>;

/// What a call does to files, as far as others of the same reply depend on it.
struct ToolReach {
  enum class Kind : uint8_t { other, looks_at_files, changes_file, runs_command };
  Kind kind = Kind::other;
  std::string file = {};  // that is changed
};

/// Tools don't change once made, so calls may run side by side.
class AgentTool {
 public:
  virtual ~AgentTool() = default;

  virtual const Tool& definition() const = 0;
  const std::string& name() const { return definition().name; }

  /// Whether its calls may run while others do.
  virtual bool may_run_concurrently() const { return true; }

  /// Of a call with these arguments. It may wait for earlier ones: see execute_tool_calls.
  virtual ToolReach reach(const Json& /*arguments*/) const { return {}; }

  /// Mends arguments that models often get wrong, before they are checked against the schema.
  virtual Result<Json, AgentLoopError> prepare_arguments(Json arguments) const { return arguments; }

  /// Runs one call to its end.
  virtual AgentToolOutcome execute(const std::string& call_id, const Json& arguments,
                                   const CancelToken& cancel, const ToolUpdateSink& on_update) const = 0;
};

using SharedTool = std::shared_ptr<const AgentTool>;

}  // namespace corvid
