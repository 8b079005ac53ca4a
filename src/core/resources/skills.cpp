#include "core/resources/skills.h"

#include <map>

#include "base/parallel.h"
#include "base/text.h"
#include "harness/frontmatter.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {

constexpr Field skill_problem_collision_fields[]{
    constant_field("resourceType", "skill"),
    field<&SkillProblem::Collision::name>("name"),
    field<&SkillProblem::Collision::winner>("winnerPath"),
    field<&SkillProblem::Collision::loser>("loserPath"),
};
constexpr FieldList SkillProblem::Collision::fields = skill_problem_collision_fields;

constexpr Field skill_problem_fields[]{
    field<&SkillProblem::type>("type"),
    field<&SkillProblem::message>("message"),
    field<&SkillProblem::path>("path"),
    field<&SkillProblem::collision>("collision"),
};
constexpr FieldList SkillProblem::fields = skill_problem_fields;

namespace {

/// Errors say what is wrong with the file. Those of plain Markdown files, which need not be skills, have no
/// text.
Result<Skill> read_skill(const std::string& path) {
  const bool must_be_skill = file_name(path) == "SKILL.md";
  const auto text = read_file(path);
  if (!text || !is_utf8(*text)) return fail("failed to read skill file");
  const auto file = parse_frontmatter(*text);
  if (!file) return fail("{}", must_be_skill ? file.error().message : "");
  const std::string_view description = trim(string_member(file->data, "description").value_or(""));
  if (description.empty()) return fail("{}", must_be_skill ? "description is required" : "");
  return Skill{
      .name = skill_name(file->data, path),
      .description = std::string(description),
      .file_path = path,
      .only_by_user =
          [&] {
            const Json* disabled = find_member(file->data, "disable-model-invocation");
            return disabled && *disabled == Json(true);
          }(),
  };
}

}  // namespace

std::string skill_name(const Json& data, const std::string& path) {
  if (const auto name = string_member(data, "name"); name && !trim(*name).empty()) return std::string(*name);
  const std::string folder = file_name(parent_path(path));
  return !folder.empty() && is_utf8(folder) ? folder : "skill";
}

LoadedSkills load_skills(const AgentPaths& paths, const std::string& project) {
  Resources resources = find_resources(paths, project, ResourceKind::skills);
  LoadedSkills loaded{.project_trusted = resources.project_trusted};
  std::erase_if(resources.found, [](const Resource& resource) { return !resource.enabled; });
  // Some people have a thousand.
  std::vector<Result<Skill>> skills(resources.found.size());
  for_each_in_parallel(skills.size(),
                       [&](size_t i) { skills[i] = read_skill(resources.found[i].file.path); });
  std::map<std::string, std::string> path_of_name;
  for (size_t i = 0; i < skills.size(); ++i) {
    Resource& resource = resources.found[i];
    Result<Skill>& skill = skills[i];
    const std::string path = to_utf8(resource.file.path);
    if (!skill) {
      if (!skill.error().message.empty())
        loaded.problems.push_back({"warning", std::move(skill).error().message, path, {}});
      continue;
    }
    const auto [winner, added] = path_of_name.emplace(skill->name, path);
    if (added)
      loaded.skills.push_back({*std::move(skill), std::move(resource)});
    else
      loaded.problems.push_back({"collision", fmt::format("name \"{}\" collision", skill->name), path,
                                 SkillProblem::Collision{skill->name, winner->second, path}});
  }
  return loaded;
}

}  // namespace corvid
