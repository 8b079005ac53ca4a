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

/// Where people sign in to this server, as it says itself.
Result<oauth::ServerMetadata> find_mcp_login(const std::string& url, const CancelToken& cancel);

/// Keeps what the token endpoint has answered. The tokens are renewed there alone.
Result<> store_mcp_login(const AgentPaths& paths, const std::string& server, const std::string& url,
                         const Json& tokens, const oauth::TokenServer& from);
Result<> forget_mcp_login(const AgentPaths& paths, const std::string& server, const std::string& url);

}  // namespace corvid
