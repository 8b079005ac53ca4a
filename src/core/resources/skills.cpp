/*
 * Turns the skill files that were found into a list of skills with unique names, plus the problems
 * met on the way. load_skills reads the files in parallel, then goes through the results one by
 * one in the order they were found, so names are given out the same way each time. read_skill
 * takes a single file apart and offers a second name for plain Markdown files. An error with empty
 * text means that a file is passed over silently.
 */
#include "core/resources/skills.h"

#include <map>

#include "base/parallel.h"
#include "base/text.h"
#include "core/settings/project_file.h"
#include "harness/frontmatter.h"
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

// A name that is blank or not a string counts as none.
bool has_name(const Json& data) {
  return !trim(string_member(data, "name").value_or("")).empty();
}

struct ReadSkill {
  Skill skill;
  std::string other_name = "";  // for when its name is taken; may be empty
};

/// Errors say what is wrong with the file. Those of plain Markdown files, which need not be skills, have no
/// text.
Result<ReadSkill> read_skill(const std::string& path) {
  const bool must_be_skill = file_name(path) == "SKILL.md";
  const auto text = read_project_file(path);
  if (!text || !is_utf8(*text)) return fail("failed to read skill file");
  const auto file = parse_frontmatter(*text);
  if (!file) return fail("{}", must_be_skill ? file.error().message : "");
  const std::string_view description = trim(string_member(file->data, "description").value_or(""));
  if (description.empty()) return fail("{}", must_be_skill ? "description is required" : "");
  // "b.md" gives "b"; without a dot rfind returns npos, and the whole name is kept.
  const std::string file_stem = file_name(path).substr(0, file_name(path).rfind('.'));
  // Only the boolean counts: a quoted "true" in the front matter doesn't switch anything.
  const Json* disabled = find_member(file->data, "disable-model-invocation");
  return ReadSkill{
      .skill = {.name = skill_name(file->data, path),
                .description = std::string(description),
                .file_path = path,
                .only_by_user = disabled && *disabled == Json(true)},
      .other_name = must_be_skill || has_name(file->data) || !is_utf8(file_stem) ? "" : file_stem,
  };
}

}  // namespace

// For "x/tidy/SKILL.md" without a name this is "tidy". The last resort, "skill", is for paths with
// no folder name or one that isn't UTF-8.
std::string skill_name(const Json& data, const std::string& path) {
  if (has_name(data)) return *text_member(data, "name");
  const std::string folder = file_name(parent_path(path));
  return !folder.empty() && is_utf8(folder) ? folder : "skill";
}

LoadedSkills load_skills(const AgentPaths& paths, const std::string& project, const CancelToken& cancel) {
  Resources resources = find_resources(paths, project, ResourceKind::skills, cancel);
  LoadedSkills loaded{.project_trusted = resources.project_trusted};
  // Must come before the results are sized: from here on, index i means the same file in both
  // vectors.
  std::erase_if(resources.found, [](const Resource& resource) { return !resource.enabled; });
  // Some people have a thousand.
  std::vector<Result<ReadSkill>> skills(resources.found.size());
  // Each task writes only its own slot, so no lock is needed.
  for_each_in_parallel(skills.size(), [&](size_t i) {
    skills[i] = cancel.cancelled() ? fail("") : read_skill(resources.found[i].file.path);
  });
  std::map<std::string, std::string> path_of_name;
  // emplace leaves an existing entry alone, so the first to claim a name wins, and `winner` then
  // points at its path for the report.
  const auto add = [&](Skill& skill, Resource& resource) {
    const std::string path = to_utf8(resource.file.path);
    const auto [winner, added] = path_of_name.emplace(skill.name, path);
    if (added)
      loaded.skills.push_back({std::move(skill), std::move(resource)});
    else
      loaded.problems.push_back({"collision", fmt::format("name \"{}\" collision", skill.name), path,
                                 SkillProblem::Collision{skill.name, winner->second, path}});
  };
  std::vector<size_t> renamed;  // last of all: they take no other skill's name
  for (size_t i = 0; i < skills.size(); ++i) {
    if (!skills[i]) {
      if (std::string& problem = skills[i].error().message; !problem.empty())
        loaded.problems.push_back({"warning", std::move(problem), to_utf8(resources.found[i].file.path), {}});
      continue;
    }
    auto& [skill, other_name] = *skills[i];
    // The second name is used only if the first is taken by now: of a.md and b.md in "skills", the
    // former becomes "skills" and the latter "b".
    if (!other_name.empty() && path_of_name.contains(skill.name)) {
      skill.name = std::move(other_name);
      renamed.push_back(i);
    } else {
      add(skill, resources.found[i]);
    }
  }
  // A second name can be taken too; that ends as an ordinary collision.
  for (const size_t i : renamed) add(skills[i]->skill, resources.found[i]);
  return loaded;
}

}  // namespace corvid
