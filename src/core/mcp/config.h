// The user's MCP servers, as mcp.json files name them: one in the agent directory, one in each project.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/cancel.h"
#include "base/json.h"
#include "core/settings/paths.h"
#include "http/message.h"
#include "os/process.h"

namespace corvid {

std::string mcp_json_path(const AgentPaths& paths);
std::string mcp_json_path(const std::string& project);

/// One entry. What has another type than it should counts as absent.
struct McpServerConfig {
  std::optional<std::string> command;
  std::vector<std::string> args;
  std::map<std::string, std::string> env;
  std::optional<std::string> url;  // goes before the command
  std::map<std::string, std::string> headers;
  bool enabled = true;
  std::string exposure = "default";
};
using McpServerConfigs = std::map<std::string, McpServerConfig>;

McpServerConfig parse_mcp_server_entry(const Json& entry);
/// Nothing when the file is missing or damaged.
McpServerConfigs read_mcp_config_file(const std::string& path);
/// The servers that a conversation in this folder has. An entry of the project takes the place of the
/// user's, once the project is trusted.
McpServerConfigs load_mcp_server_configs(const AgentPaths& paths, const std::string& cwd);

/// Changes the `mcpServers` of a file, which is written anew even if they stay as they are.
Result<> change_mcp_servers(const std::string& path, const std::function<Result<>(JsonObject&)>& change);

/// What a client connects to.
struct McpEndpoint {
  std::string name;
  std::optional<ProcessCommand> command;
  std::vector<std::string> secrets = {};  // which nothing that the program prints may show
  /// Unless there are none, the program starts in a new folder in the first of these where one can be made.
  std::vector<std::string> shelters = {};
  // Or else:
  std::string url = {};
  http::Headers headers = {};
  /// Asked for each request. Not there when the headers say who we are.
  std::function<std::optional<std::string>(const CancelToken&)> access_token = {};
};
/// A program starts in that folder once somebody has said yes to it, and in an empty one elsewhere until
/// then: npx runs what a project's settings and packages name, and "python -m" the project's files.
McpEndpoint mcp_endpoint(const AgentPaths& paths, const std::string& name, const McpServerConfig& server,
                         const std::string& directory);

/// Whether requests carry a token that the user has signed in for: headers of the user's own go before it.
bool sends_mcp_token(const McpServerConfig& server);

/// With the values of our environment in place of "$NAME" and "${NAME}".
std::string expand_env_references(std::string_view text);

/// Changes whenever anything in an entry does.
std::string mcp_config_key(const Json& entry);
/// The keys of a file's servers, without those that are off.
std::map<std::string, std::string> enabled_mcp_servers(const std::string& path);

/// How a server's tools reach the engine's model, unless they say otherwise: "direct", "hidden", "codemode"
/// or "deferred".
std::string_view mcp_exposure(const Json& entry);
std::string_view resolve_tool_exposure(const Json& entry, std::string_view tool);

/// What trusting the project would start: {"name","enabled"} for each.
JsonArray project_mcp_servers(const std::string& project);

}  // namespace corvid
