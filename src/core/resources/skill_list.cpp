#include "core/resources/skill_list.h"

#include "base/text.h"
#include "os/path.h"

namespace corvid {

constexpr Field skill_record_fields[]{
    field<&SkillRecord::name>("name"),
    field<&SkillRecord::description>("description"),
    field<&SkillRecord::file_path>("filePath"),
    field<&SkillRecord::base_dir>("baseDir"),
    field<&SkillRecord::only_by_user>("disableModelInvocation"),
    field<&SkillRecord::source_info>("sourceInfo"),
    field<&SkillRecord::install>("install"),
};
constexpr FieldList SkillRecord::fields = skill_record_fields;

constexpr Field skill_list_fields[]{
    field<&SkillList::skills>("skills"),
    field<&SkillList::problems>("diagnostics"),
    field<&SkillList::project_trusted>("projectResourcesLoaded"),
};
constexpr FieldList SkillList::fields = skill_list_fields;

SkillList list_skills(const AgentPaths& paths, const std::string& project, const CancelToken& cancel) {
  LoadedSkills loaded = load_skills(paths, project, cancel);
  const SkillLock of_project({.scope = "project", .project = project});
  const SkillLock of_user({.scope = "global", .project = project});
  SkillList list{.problems = std::move(loaded.problems), .project_trusted = loaded.project_trusted};
  list.skills.reserve(loaded.skills.size());
  for (auto& [skill, resource] : loaded.skills) {
    const SkillLock& lock = resource.scope == ResourceScope::project ? of_project : of_user;
    const std::string path = to_utf8(resource.file.path);
    list.skills.push_back({
        .name = skill.name,
        .description = std::move(skill.description),
        .file_path = path,
        .base_dir = parent_path(path),
        .only_by_user = skill.only_by_user,
        .source_info = {{"path", path},
                        {"source", resource.source},
                        {"scope", enum_text(resource.scope)},
                        {"origin", resource.origin()},
                        {"baseDir", to_utf8(resource.base_dir)}},
        .install = lock.find(skill.name),
    });
  }
  return list;
}

}  // namespace corvid
