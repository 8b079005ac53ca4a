// Where an agent's tools come from. The built-in ones are a source, and whoever has more to offer, such as
// servers of the user's own, adds another: see ToolSources in equipment.h.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/tool.h"
#include "base/cancel.h"
#include "base/record.h"
#include "core/agent/system_prompt.h"
#include "core/settings/paths.h"
#include "harness/session/storage.h"
#include "os/allowed_roots.h"
#include "os/environment.h"

namespace corvid {

/// What a session is, whether an agent works in it or not.
struct SessionPlace {
  std::string id;
  std::string file;
  std::string cwd;
};

/// In what a session's agent differs from the usual. Holds for every agent that the session has: its file
/// tells of it.
struct AgentSessionOptions {
  SystemPromptOptions prompt = {};
  /// The tools to begin with, in place of those that the settings and the sources name. Those that join
  /// later are added all the same: nobody could have named them.
  std::optional<std::vector<std::string>> tools = {};
  bool mcp = true;  // it gets the tools of the user's MCP servers
  static const FieldList fields;
};

/// The session that tools are made for.
struct ToolSession {
  const AgentPaths& paths;
  AllowedRoots& workspace_roots;
  SessionPlace place;
  AgentSessionOptions options;
  /// What shell commands find in their environment of the session as it is just then.
  std::function<Environment()> variables = {};
  /// Tells those who watch the session; empty when nobody can.
  std::function<void(Json event)> publish = {};
};

/// Tools that join an agent when it is awake already, because they take a while: a server has to start. Ends
/// with the agent, and all that it has started ends with it, even if somebody still holds a tool.
class LateTools {
 public:
  virtual ~LateTools() = default;

  /// Whether a tool of this name would be one of them. Must not wait.
  virtual bool may_include(std::string_view name) const = 0;
  /// Gets them: in the thread of whoever needs them first, a run or a person who looks. Answers at once from
  /// then on. Fails only when cancelled, and leaves nothing behind then. Any thread may call.
  virtual Result<std::vector<SharedTool>> fetch(const CancelToken& cancel) = 0;
};

/// Any thread may call.
class ToolSource {
 public:
  virtual ~ToolSource() = default;

  /// The tools that sessions have of it just now, unless they say otherwise: for lists, for what is chosen by
  /// default, and for the system prompt.
  virtual std::vector<ToolNote> notes() const { return {}; }
  /// The same tools, for one session.
  virtual std::vector<SharedTool> tools(const ToolSession& /*session*/) const { return {}; }
  /// A person has stopped the session, or it is being deleted: what its tools have set going beyond their
  /// calls ends as well. False when there was nothing.
  virtual bool end_work(const std::string& /*session_id*/) const { return false; }
  /// Reports that the model still waits for and that nobody brings any more.
  virtual std::vector<SharedMessage> missed_reports(const SessionPlace& /*session*/,
                                                    const SessionStorage& /*conversation*/) const {
    return {};
  }
  /// What late tools would be fetched from just now, such as the servers that settings name. While that text
  /// is the same, nothing else would come of it. Connects to nothing.
  virtual std::string late_origin(const ToolSession& /*session*/) const { return ""; }
  /// Null when there are none for that session.
  virtual std::unique_ptr<LateTools> late_tools(const ToolSession& /*session*/) const { return nullptr; }
};

}  // namespace corvid
