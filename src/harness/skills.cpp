/*
 * Builds two pieces of prompt text from skills, the list the model may choose from and the wrapped
 * content of one that a user has invoked, without reading any file itself.
 */
#include "harness/skills.h"

#include <fmt/core.h>

#include "base/text.h"
#include "os/path.h"

namespace corvid {

std::string format_skills_block(std::span<const Skill> skills, std::string_view how_to_read) {
  std::string list;
  for (const Skill& skill : skills) {
    if (skill.only_by_user) continue;
    list += fmt::format(
        "  <skill>\n"
        "    <name>{}</name>\n"
        "    <description>{}</description>\n"
        "    <location>{}</location>\n"
        "  </skill>\n",
        xml_escape(skill.name), xml_escape(skill.description), xml_escape(to_utf8(skill.file_path)));
  }
  // Tests the list and not `skills`, so that a span holding just skills with only_by_user gives no
  // heading over an empty list either.
  if (list.empty()) return "";
  return fmt::format(
      "The following skills provide specialized instructions for specific tasks.\n"
      "{}\n"
      "When a skill file references a relative path, resolve it against the skill directory (parent of "
      "SKILL.md / dirname of the path) and use that absolute path in tool commands.\n"
      "\n"
      "<available_skills>\n"
      "{}"
      "</available_skills>",
      how_to_read, list);
}

std::string format_skill_invocation(const Skill& skill, std::string_view content,
                                    const std::optional<std::string>& arguments) {
  std::string text = fmt::format(
      "<skill name=\"{}\" location=\"{}\">\n"
      "References are relative to {}.\n"
      "\n"
      "{}\n"
      "</skill>",
      skill.name, to_utf8(skill.file_path), to_utf8(parent_path(skill.file_path)), content);
  // An empty argument text counts as none: the prompt then ends with the closing tag.
  if (arguments && !arguments->empty()) text += "\n\n" + *arguments;
  return text;
}

}  // namespace corvid
