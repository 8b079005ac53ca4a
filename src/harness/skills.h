// Skills: Markdown files with instructions for one kind of task, and how they are put to the model.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace corvid {

struct Skill {
  std::string name;
  std::string description;
  std::string file_path;
  bool only_by_user = false;  // the model isn't told of it
};

/// What a system prompt says of the skills: each with its description and file, which the model
/// reads when it needs one. `how_to_read` is the sentence that tells it so. Empty without skills.
std::string format_skills_block(std::span<const Skill> skills, std::string_view how_to_read);

/// The prompt of a user who invokes a skill by its name.
std::string format_skill_invocation(const Skill& skill, std::string_view content,
                                    const std::optional<std::string>& arguments = {});

}  // namespace corvid
