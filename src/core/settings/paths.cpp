#include "core/settings/paths.h"

#include <cstdlib>

#include "os/file.h"
#include "os/path.h"
#include "os/search_path.h"

namespace corvid {
namespace {

std::optional<std::string> find_engine_package_dir() {
  const char* configured = std::getenv("NIMBO_PACKAGE_DIR");
  if (configured && is_folder(configured)) return configured;

  const char* variable = std::getenv("CORVID_NIMBO_CLI");
  const std::string command = variable ? variable : "nimbo";
  const auto program = command.contains('/') ? command : find_in_path(command);
  if (!program) return std::nullopt;
  const auto file = canonical_path(*program);
  if (!file) return std::nullopt;
  std::string folder = *file;
  while (folder != "/") {
    folder = parent_path(folder);
    if (is_file(join_path(folder, "package.json"))) return folder;
  }
  return std::nullopt;
}

}  // namespace

Result<std::string> default_agent_dir() {
  const char* configured = std::getenv("NIMBO_CODING_AGENT_DIR");
  if (configured && *configured) return expand_tilde(configured);
  const auto home = home_dir();
  if (!home) return fail("cannot determine the home directory");
  return join_path(*home, ".nimbo/agent");
}

Result<AgentPaths> resolve_agent_paths(const std::optional<std::string>& agent_dir,
                                       const std::optional<std::string>& ui_dir) {
  // The model is told of files there, and works in other folders than we do.
  const std::string folder = absolute_path(agent_dir ? *agent_dir : TRY(default_agent_dir()));
  return AgentPaths{folder, join_path(folder, "sessions"), ui_dir};
}

std::string settings_json_path(const AgentPaths& paths) {
  return join_path(paths.agent_dir, "settings.json");
}
std::string models_json_path(const AgentPaths& paths) {
  return join_path(paths.agent_dir, "models.json");
}
std::string session_state_json_path(const AgentPaths& paths) {
  return join_path(paths.agent_dir, "corvid-session-state.json");
}

std::optional<std::string> engine_package_dir() {
  if (!is_search_path_whole()) return find_engine_package_dir();
  static const auto folder = find_engine_package_dir();
  return folder;
}

}  // namespace corvid
