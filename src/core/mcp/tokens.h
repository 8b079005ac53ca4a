// The logins to MCP servers, which other programs use as well: mcp-auth.json in the agent directory.
#pragma once

#include <optional>
#include <string>

#include "core/oauth/oauth.h"
#include "core/settings/paths.h"

namespace corvid {

/// The token for requests to this server, renewed first when it has run out. Nothing without a login.
std::optional<std::string> mcp_access_token(const AgentPaths& paths, const std::string& server,
                                            const std::string& url, const CancelToken& cancel);
bool has_mcp_login(const AgentPaths& paths, const std::string& server, const std::string& url);

/// Keeps what the token endpoint has answered.
Result<> store_mcp_login(const AgentPaths& paths, const std::string& server, const std::string& url,
                         const Json& tokens, const oauth::Client& client);
Result<> forget_mcp_login(const AgentPaths& paths, const std::string& server, const std::string& url);

}  // namespace corvid
