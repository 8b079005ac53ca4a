// The connection test of an MCP server: what connects here connects in a conversation.
#pragma once

#include <optional>
#include <string>

#include "core/mcp/config.h"

namespace corvid {

/// Answers {"state":"connected","tools","toolCount","serverInfo","cwd","durationMs","testedAt"}, or the state
/// "failed" with an `error`. A program starts in `cwd`, or else in our own folder.
JsonObject probe_mcp_server(const AgentPaths& paths, const std::string& name, const Json& entry,
                            const std::optional<std::string>& cwd, const CancelToken& cancel);

}  // namespace corvid
