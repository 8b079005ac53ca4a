/*
 * Puts together the text that tells a model who it is, which tools and rules it has, and what the
 * user and the project want of it. build_system_prompt collects sections in a fixed order and
 * joins them with blank lines; the helpers above it each give the text for one section, often
 * empty, which then is left out. Whether the project is trusted decides whose SYSTEM.md and
 * APPEND_SYSTEM.md count. On the way, the files that the prompt points to are added to the
 * caller's readable roots, so a path and the right to read it go together.
 */
#include "core/agent/system_prompt.h"

#include <algorithm>

#include "base/log.h"
#include "base/parallel.h"
#include "base/text.h"
#include "core/resources/skills.h"
#include "core/settings/project_file.h"
#include "core/settings/trust.h"
#include "harness/frontmatter.h"
#include "os/file.h"
#include "os/path.h"
#include "os/remote_disks.h"

namespace corvid {
namespace {

using Texts = std::vector<std::string>;
using Tools = std::vector<ToolNote>;

constexpr std::string_view usual_beginning =
    "You are an expert coding assistant operating inside nimbo, a coding agent harness. You help users by "
    "reading files, executing commands, editing code, and writing new files.";

// In order of rank: the first that can be used is the only one taken from a folder, so
// AGENTS.override.md hides an AGENTS.md beside it.
constexpr const char* context_file_names[] = {"AGENTS.override.md", "AGENTS.md", "AGENTS.MD", "CLAUDE.md",
                                              "CLAUDE.MD"};

std::string section(std::string_view name, std::string_view content) {
  return fmt::format("<{0}>\n{1}\n</{0}>", name, content);
}

void add_unless_empty(Texts& sections, std::string_view text) {
  if (!text.empty()) sections.emplace_back(text);
}

/// A link may lead to a disk that doesn't answer, where nobody could wait for an agent.
bool is_readable_file(const std::string& path) {
  // The disk is asked before is_file, which would follow the link and could hang on it. A path
  // that isn't a link skips that question.
  return (!read_link(path) || expect_disk_to_answer(path)) && is_file(path);
}

/// Nothing when there is no such file, or none that can be read as text.
std::optional<std::string> read_text(const std::string& path) {
  if (!is_readable_file(path)) return std::nullopt;
  auto text = read_project_file(path);
  // Text that isn't UTF-8 is refused as a whole, so no broken bytes get into the prompt.
  if (text && is_utf8(*text)) return *std::move(text);
  if (!text && text.error().kind == ErrorKind::too_large) return std::nullopt;  // that was said
  log_warn_once("corvid_core::system_prompt", "a file for the system prompt can't be read",
                {{"path", to_utf8(path)}, {"error", text ? "not UTF-8 text" : text.error().message}});
  return std::nullopt;
}

/// The user's own file, unless a trusted project has one.
std::string read_prompt_file(const AgentPaths& paths, const std::string& cwd, bool trusted,
                             std::string_view name) {
  const std::string of_project = join_path(join_path(cwd, project_config_dir), name);
  // The choice falls before the file is read. A trusted project's file that turns out to be
  // unreadable therefore gives an empty text, and the user's own file isn't tried in its place.
  const bool use_project = trusted && is_readable_file(of_project);
  const auto text = read_text(use_project ? of_project : join_path(paths.agent_dir, name));
  return std::string(trim(text.value_or("")));
}

bool holds(const Texts& texts, std::string_view text) {
  return std::ranges::find(texts, text) != texts.end();
}

bool holds(const Tools& tools, std::string_view name) {
  return std::ranges::find(tools, name, &ToolNote::name) != tools.end();
}

// A tool with an empty summary gets no line, though its guidelines still count in rules_section.
// If no tool has a summary, the list reads "(none)".
std::string tools_section(const Tools& tools) {
  Texts lines;
  for (const ToolNote& tool : tools)
    if (!tool.summary.empty()) lines.push_back(fmt::format("- {}: {}", tool.name, tool.summary));
  return (lines.empty() ? "(none)" : join(lines, "\n")) +
         "\n\nIn addition to the tools above, you may have access to other custom tools depending on the "
         "project.";
}

std::string rules_section(const Tools& tools) {
  Texts rules;
  const auto add = [&](std::string_view rule) {
    // Several tools may bring the same guideline. Whole lines are compared, so the first one keeps
    // its place and later copies are dropped.
    if (std::string line = fmt::format("- {}", rule); !holds(rules, line)) rules.push_back(std::move(line));
  };
  // One of these three is enough to drop the advice on searching with bash.
  const bool can_search = holds(tools, "grep") || holds(tools, "find") || holds(tools, "ls");
  if (holds(tools, "bash") && !can_search) add("Use bash for file operations like ls, rg, find");
  for (const ToolNote& tool : tools) std::ranges::for_each(tool.guidelines, add);
  add("Be concise in your responses");
  add("Show file paths clearly when working with files");
  return join(rules, "\n");
}

std::string docs_section(const std::string& package) {
  return fmt::format(
      "Nimbo documentation (read only when the user asks about nimbo itself, its SDK, extensions, themes, "
      "skills, or TUI):\n"
      "- Main documentation: {}\n"
      "- Additional docs: {}\n"
      "- Examples: {} (extensions, custom tools, SDK)\n"
      "- When reading nimbo docs or examples, resolve docs/... under Additional docs and examples/... under "
      "Examples, not the current working directory\n"
      "- When asked about: extensions (docs/extensions.md, examples/extensions/), themes (docs/themes.md), "
      "skills (docs/skills.md), prompt templates (docs/prompt-templates.md), TUI components (docs/tui.md), "
      "keybindings (docs/keybindings.md), SDK integrations (docs/sdk.md), custom providers "
      "(docs/custom-provider.md), adding models (docs/models.md), nimbo packages (docs/packages.md), "
      "environment variables (docs/environment-variables.md), MCP servers (docs/mcp.md), codemode scripts "
      "and "
      "non-LLM models such as classifiers and image models (docs/codemode.md)\n"
      "- When working on nimbo topics, read the docs and examples, and follow .md cross-references before "
      "implementing\n"
      "- Always read nimbo .md files completely and follow links to related docs (e.g. tui.md for TUI API "
      "details)",
      to_utf8(join_path(package, "README.md")), to_utf8(join_path(package, "docs")),
      to_utf8(join_path(package, "examples")));
}

struct ContextFile {
  std::string path, text;
};

/// A project may come from anywhere, and its links lead to any file of the person's. Only notes are meant to
/// be told.
bool is_link_to_other_than_notes(const std::string& path) {
  constexpr std::string_view ending = ".md";
  if (!read_link(path)) return false;
  // The whole chain of links is resolved, as a link called way.md could itself lead to a key. A
  // target that can't be resolved becomes an empty path, which doesn't end in .md and so counts as
  // something else.
  const std::string target = canonical_path(path).value_or("");
  return !equals_ignoring_ascii_case(last_bytes(target, ending.size()), ending);
}

/// Says why a file doesn't count, or nothing.
using Objection = std::function<std::string_view(const std::string& path)>;

// A file that is unreadable, objected to or not text doesn't end the search: the next name in the
// same folder gets its turn. With an AGENTS.md left out, a CLAUDE.md beside it can still be used.
std::optional<ContextFile> find_context_file(const std::string& folder, const Objection& objection) {
  for (const char* name : context_file_names) {
    std::string path = join_path(folder, name);
    if (!is_readable_file(path)) continue;
    if (const std::string_view reason = objection(path); !reason.empty())
      log_warn_once("corvid_core::system_prompt", "a context file is left out",
                    {{"path", to_utf8(path)}, {"reason", reason}});
    else if (auto text = read_text(path))
      return ContextFile{std::move(path), *std::move(text)};
  }
  return std::nullopt;
}

/// The user's instructions first, then the projects' from the outermost folder inwards, so that the
/// nearest have the last word.
std::vector<ContextFile> find_context_files(const AgentPaths& paths, const std::string& cwd) {
  std::vector<ContextFile> files;
  // The user's own folder has no objections: there, a link may lead to any file.
  const auto of_user = find_context_file(paths.agent_dir, [](const auto&) { return ""; });
  // The folders come from cwd outwards, the reverse of the order that the prompt needs.
  for (const std::string& folder : folders_upwards(cwd)) {
    // The agent folder may lie above cwd. Its file is already held in of_user and would otherwise
    // be told twice.
    if (same_path(folder, paths.agent_dir)) continue;
    auto file = find_context_file(folder, [&](const std::string& path) {
      if (is_of_stranger(folder, file_name(path), cwd)) return "it belongs to another user";
      return is_link_to_other_than_notes(path) ? "it is a link to a file that isn't called *.md" : "";
    });
    // A project's file may also be the user's own under another path, such as through a link. It
    // is then told once, in the user's place.
    if (file && !(of_user && same_path(file->path, of_user->path))) files.push_back(*std::move(file));
  }
  // Added last because the list is turned round next. For a cwd of repo/app, the order app, repo,
  // user becomes user, repo, app.
  if (of_user) files.push_back(*of_user);
  std::ranges::reverse(files);
  return files;
}

std::string project_context(const std::vector<ContextFile>& files) {
  Texts blocks{"Project-specific instructions and guidelines:"};
  for (const auto& file : files)
    blocks.push_back(fmt::format("<project_instructions path=\"{}\">\n{}\n</project_instructions>",
                                 to_utf8(file.path), file.text));
  return join(blocks, "\n\n");
}

/// The text of a skill without its front matter.
std::string read_skill_body(const Skill& skill) {
  const std::string text = read_text(skill.file_path).value_or("");
  const auto file = parse_frontmatter(text);
  // Without front matter that can be parsed, the whole text counts as the body.
  return std::string(trim(file ? file->body : text));
}

// Follows the order of the given names. One that isn't among the loaded skills leaves a line
// saying so, so that the model knows of the gap.
std::string selected_skills(const LoadedSkills& loaded, const Texts& names) {
  std::string text =
      "The following skills were selected by this subagent's profile. Their instructions apply to this "
      "task.\n";
  for (const auto& name : names) {
    const auto found =
        std::ranges::find(loaded.skills, name, [](const auto& each) { return each.skill.name; });
    if (found == loaded.skills.end())
      text += "\n- Skill not found or unreadable: " + name;
    else
      text += fmt::format("\n## {}\n\n{}\n", name, read_skill_body(found->skill));
  }
  return text;
}

void allow_reading(const SystemPromptOptions& options, const std::string& path) {
  // Without a list of roots from the caller, there is nothing to record and the prompt is the
  // same.
  if (options.readable) add_allowed_root(*options.readable, path, RootUse::read);
}

std::string skills_section(const AgentPaths& paths, const std::string& cwd, const Tools& tools,
                           const SystemPromptOptions& options, const CancelToken& cancel) {
  const bool reads = holds(tools, "read");
  if (!options.with_skills) return "";
  // A list of skills is of use just to a model that can open their files, with read or bash.
  // Selected skills are told in full and need no tool, so there only an empty selection ends it.
  if (options.selected_skills ? options.selected_skills->empty() : !reads && !holds(tools, "bash")) return "";
  const LoadedSkills loaded = load_skills(paths, cwd, cancel);
  for (const auto& problem : loaded.problems)
    log_warn_once("corvid_core::system_prompt", "a skill is left out",
                  {{"path", problem.path}, {"reason", problem.message}});
  // Made before the threads start and not changed by them, so each index stays valid.
  std::vector<Skill> skills;
  for (const auto& each : loaded.skills) skills.push_back(each.skill);
  // Side by side, as they may lie on a slow disk.
  for_each_in_parallel(skills.size(), [&](size_t i) {
    // What belongs to a skill lies beside its file. People may call those that the model isn't told of.
    const std::string& file = skills[i].file_path;
    if (!cancel.cancelled()) allow_reading(options, file_name(file) == "SKILL.md" ? parent_path(file) : file);
  });
  // The loop above has opened all loaded skills for reading, not just the selected ones.
  if (options.selected_skills) return selected_skills(loaded, *options.selected_skills);
  return format_skills_block(
      skills, reads ? "Use the read tool to load a skill's file when the task matches its description."
                    : "Use bash to load a skill's file when the task matches its description.");
}

}  // namespace

std::string build_system_prompt(const AgentPaths& paths, const std::string& cwd, const Tools& tools,
                                const SystemPromptOptions& options, const CancelToken& cancel) {
  // A replacement ends it before any file is read, so no root is added to options.readable either.
  if (options.replacement) return std::string(trim(*options.replacement));

  const bool trusted = load_trust(paths, cwd).trusted;
  Texts sections;
  // A SYSTEM.md takes the place of the beginning, the tools, the rules and the docs together. What
  // follows, from the addendum to the folder, is added in both cases.
  add_unless_empty(sections, read_prompt_file(paths, cwd, trusted, "SYSTEM.md"));
  if (sections.empty()) {
    sections = {std::string(usual_beginning), section("tools", tools_section(tools)),
                section("rules", rules_section(tools))};
    if (const auto package = engine_package_dir()) {
      sections.push_back(section("docs", docs_section(*package)));
      // The same three that docs_section names: the model must be able to read what it is pointed
      // to.
      for (const char* name : {"README.md", "docs", "examples"})
        allow_reading(options, join_path(*package, name));
    }
  }
  if (const auto addendum = read_prompt_file(paths, cwd, trusted, "APPEND_SYSTEM.md"); !addendum.empty())
    sections.push_back(section("addendum", addendum));
  if (const auto files = find_context_files(paths, cwd); !files.empty()) {
    sections.push_back(section("project_context", project_context(files)));
    // The model has their text already, but may want to open them again by the path it was told.
    for (const auto& file : files) allow_reading(options, file.path);
  }
  // Trimmed before the test for emptiness, so a section of mere blanks leaves no gap.
  for (const auto& text : options.extra_sections) add_unless_empty(sections, trim(text));
  if (const auto skills = skills_section(paths, cwd, tools, options, cancel); !skills.empty())
    sections.push_back(section("skills", trim(skills)));
  for (const ToolNote& tool : tools)
    if (tool.section) add_unless_empty(sections, tool.section(cwd));
  // Added without a condition, so a prompt without a replacement is never empty.
  sections.push_back(section("cwd", to_utf8(cwd)));
  return join(sections, "\n\n");
}

}  // namespace corvid
