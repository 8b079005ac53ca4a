// The skills that a session has, read from the files that were found.
#pragma once

#include "core/resources/resources.h"
#include "harness/skills.h"

namespace corvid {

struct LoadedSkill {
  Skill skill;
  Resource resource;
};

/// Why a file gives no skill.
struct SkillProblem {
  struct Collision {
    std::string name;
    std::string winner, loser;  // paths
    static const FieldList fields;
  };
  std::string type;  // "warning" or "collision"
  std::string message;
  std::string path;
  std::optional<Collision> collision;
  static const FieldList fields;
};

struct LoadedSkills {
  std::vector<LoadedSkill> skills;  // no name twice; what counts more comes first
  std::vector<SkillProblem> problems;
  bool project_trusted = false;
};

/// What a skill is called by the data that its file begins with, else by its folder. Of several plain files
/// in one folder, the others are called after themselves.
std::string skill_name(const Json& data, const std::string& path);

/// Never fails: a broken skill costs only itself. When cancelled, it gives those that it has come to.
LoadedSkills load_skills(const AgentPaths& paths, const std::string& project,
                         const CancelToken& cancel = CancelToken::none());

}  // namespace corvid
