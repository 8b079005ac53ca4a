// Which tools the agent gets by default, as set by the user.
#pragma once

#include "core/settings/settings.h"

namespace corvid {

/// The console's view of the global settings.
struct ToolSettings {
  bool powershell_enabled = true;
  std::vector<std::string> builtin_tools;  // in their own order; the shell is always called "bash"
  bool codemode_always = false;            // else when it is needed
  bool codemode_only = false;
  std::optional<uint64_t> codemode_inline_budget;
};

/// The names of the built-in tools, in the order of the settings.
const std::vector<std::string>& settable_tools();

ToolSettings load_tool_settings(const AgentPaths& paths);

/// Applies the members of the request that fit: "enabled" or "powerShellEnabled", "builtinTools",
/// "codemode", "codemodeMode" and "codemodeInlineBudget".
Result<ToolSettings> set_tool_settings(const AgentPaths& paths, const Json& request);

/// What "defaultTools" must hold so that exactly these built-in tools are on, and all others as
/// before. It says only what differs from the usual tools where it can, so that new usual tools
/// reach whoever never chose; nothing when nothing differs.
std::optional<std::vector<std::string>> default_tools_setting(
    const std::optional<std::vector<std::string>>& current, const std::vector<std::string>& requested);

/// The tools of a new session. A project has its say once it is trusted.
std::vector<std::string> load_default_tools(const AgentPaths& paths, const std::string& project);

}  // namespace corvid
