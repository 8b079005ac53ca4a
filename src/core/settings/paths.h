// Where the agent directory lies and what its files are called.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/result.h"

namespace corvid {

/// Made once at the start and only read afterwards.
struct AgentPaths {
  std::string agent_dir;     // settings, credentials, trust, models, prompts
  std::string sessions_dir;  // its "sessions"
  std::optional<std::string> ui_dir;
};

/// A project's own configuration lies in this folder of the project.
constexpr const char* project_config_dir = ".nimbo";

/// NIMBO_CODING_AGENT_DIR, else ~/.nimbo/agent.
Result<std::string> default_agent_dir();
/// The arguments are those of the command line.
Result<AgentPaths> resolve_agent_paths(const std::optional<std::string>& agent_dir,
                                       const std::optional<std::string>& ui_dir);

std::string settings_json_path(const AgentPaths& paths);
std::string models_json_path(const AgentPaths& paths);
std::string session_state_json_path(const AgentPaths& paths);

/// The folder of the external engine's package, which holds its documentation. Looked up once, as soon as the
/// search path is whole.
std::optional<std::string> engine_package_dir();

}  // namespace corvid
