// The tools of the user's MCP servers, as an agent has them.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "core/agent/tool_source.h"

namespace corvid {

/// Each agent has connections of its own. They are made when a run or a list first needs these tools.
std::unique_ptr<ToolSource> new_mcp_tool_source();

/// "mcp__git_hub__search_issues": never longer than model services allow.
std::string mcp_tool_name(std::string_view server, std::string_view tool);

}  // namespace corvid
