// The skills of a project as people see them: with where they lie and where they came from.
#pragma once

#include "core/resources/skill_lock.h"
#include "core/resources/skills.h"

namespace corvid {

struct SkillRecord {
  std::string name;
  std::string description;
  std::string file_path;
  std::string base_dir;  // what belongs to the skill lies there
  bool only_by_user = false;
  JsonObject source_info;
  std::optional<SkillOrigin> install;  // only of those that a lock file knows
  std::optional<std::string> kept;     // after an update: see install_skill; not in its JSON
  static const FieldList fields;
};

struct SkillList {
  std::vector<SkillRecord> skills;
  std::vector<SkillProblem> problems;
  bool project_trusted = false;
  static const FieldList fields;
};

SkillList list_skills(const AgentPaths& paths, const std::string& project,
                      const CancelToken& cancel = CancelToken::none());

}  // namespace corvid
