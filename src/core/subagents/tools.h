// The tools by which an agent hands work to others, asks how it stands, and steers it.
#pragma once

#include <memory>

#include "core/agent/tool_source.h"
#include "core/subagents/runtime.h"

namespace corvid {

/// Offers them as long as the user wants sub-agents. `subagents` must outlive all agents.
std::unique_ptr<ToolSource> new_subagent_tool_source(const AgentPaths& paths, Subagents& subagents);

}  // namespace corvid
