#include "core/settings/trust.h"

#include <algorithm>

#include "base/text.h"
#include "core/settings/json_file.h"
#include "os/file.h"
#include "os/path.h"
#include "os/remote_disks.h"

namespace corvid {
namespace {

constexpr const char* project_resources[] = {"settings.json", "mcp.json",  "agents",
                                             "extensions",    "skills",    "prompts",
                                             "themes",        "SYSTEM.md", "APPEND_SYSTEM.md"};

std::string trust_json_path(const AgentPaths& paths) {
  return join_path(paths.agent_dir, "trust.json");
}

bool has_resources(const std::string& project) {
  const std::string config = join_path(project, project_config_dir);
  if (std::ranges::any_of(project_resources, [&](auto name) { return exists(join_path(config, name)); }))
    return true;
  if (exists(join_path(project, ".agents/agents"))) return true;
  const std::string home = absolute_normalized_path(home_dir().value_or("/nowhere"));
  const std::string own_skills = join_path(home, ".agents/skills");
  const RemoteDisks disks;
  const std::string place = absolute_normalized_path(project);
  return std::ranges::any_of(folders_upwards(place), [&](const auto& folder) {
    const std::string skills = join_path(folder, ".agents/skills");
    if (skills == own_skills) return false;
    if (!disks.answer(skills)) return true;  // who knows what lies there
    return exists(skills) && !is_of_stranger(folder, ".agents/skills", place) &&
           !(disks.answer(own_skills) && same_path(skills, own_skills));
  });
}

}  // namespace

Trust load_trust(const AgentPaths& paths, const std::string& project) {
  Trust trust{.has_resources = has_resources(project)};
  trust.trusted = !trust.has_resources;
  const auto file = read_json_object_file(trust_json_path(paths));
  const std::string place = absolute_normalized_path(project);
  // JSON can't name a folder whose name is no text: only those above can decide for it.
  for (const std::string& folder : folders_upwards(place)) {
    const Json* decision = file ? find_member(*file, folder) : nullptr;
    if (!decision || !decision->is_bool()) continue;
    trust.decided = trust.trusted = decision->get_bool();
    trust.decided_for = folder;
    trust.inherited = folder != place;
    break;
  }
  return trust;
}

bool is_of_stranger(const std::string& folder, std::string_view name, const std::string& project) {
  if (folder == project) return false;
  const auto below = file_info(project);
  const auto is_strange = [&](const Result<FileInfo>& info) {
    return info && !info->is_ours() && !(below && info->owner == below->owner);
  };
  for (std::string path = join_path(folder, name); path.size() > folder.size(); path = parent_path(path))
    if (is_strange(link_info(path)) || is_strange(file_info(path))) return true;
  return false;
}

Result<Trust> set_trust(const AgentPaths& paths, const std::string& project, bool trusted) {
  const std::string place = absolute_normalized_path(project);
  if (!is_utf8(place))
    return fail(ErrorKind::invalid, "{} can't be named in trust.json: its name is no text", to_utf8(place));
  TRY(change_json_file(trust_json_path(paths), [&](JsonObject& decisions) -> Result<> {
    decisions[place] = trusted;
    return {};
  }));
  return load_trust(paths, project);
}

}  // namespace corvid
