/*
 * Checks the finished prompt against small trees of files that each test writes: a user's agent
 * folder, and a repo with the project in repo/app. The tests build the prompt again after each
 * change on disk, so they also show that trust, links and owners are looked up anew each time. One
 * covers the whole text, the others what is let in or kept out.
 */
#include "core/agent/equipment.h"

#include "base/text.h"
#include "core/settings/project_fixture.h"
#include "core/settings/settings.h"
#include "core/settings/trust.h"

namespace corvid {
namespace {

using testing::HasSubstr;
using testing::Not;

class SystemPromptTest : public ProjectTest {
 protected:
  // The temporary folder is written as "~", so that expected texts can hold paths that are the
  // same on each run.
  std::string prompt(const std::vector<std::string>& tools, const SystemPromptOptions& options = {}) const {
    std::string text = ToolSources().system_prompt(paths, project, tools, options);
    // This machine may have an engine, whose documentation is named then.
    if (const size_t docs = text.find("<docs>"); docs != std::string::npos)
      text.erase(docs, text.find("<addendum>") - docs);
    return replace_all(text, folder.path(), "~");
  }
};

TEST_F(SystemPromptTest, TellsAllThereIsToKnow) {
  write("agent/AGENTS.md", "Answer in verse.\n");
  write("agent/APPEND_SYSTEM.md", "\nBe kind.\n");
  write("repo/CLAUDE.md", "Use tabs & <spaces>.");
  write("repo/app/AGENTS.override.md", "No tabs.");
  // Lies beside the override and so must not turn up in the expected text.
  write("repo/app/AGENTS.md", "Overridden.");
  write("agent/skills/review/SKILL.md", "---\ndescription: Finds <faults>\n---\nLook twice.\n");
  write("agent/skills/secret/SKILL.md", "---\ndescription: x\ndisable-model-invocation: true\n---\nHush.");
  // The mcp_search tool leaves no line in the expected text. Of the extra sections, the blank one
  // vanishes and " Extra. " loses its spaces. The context files run from the user's to the nearest
  // folder's.
  EXPECT_EQ(
      prompt({"write", "mcp_search", "read"}, {.extra_sections = {" ", " Extra. "}}),
      R"(You are an expert coding assistant operating inside nimbo, a coding agent harness. You help users by reading files, executing commands, editing code, and writing new files.

<tools>
- write: Create or overwrite files
- read: Read file contents

In addition to the tools above, you may have access to other custom tools depending on the project.
</tools>

<rules>
- Use write only for new files or complete rewrites.
- Use read to examine files instead of cat or sed.
- Be concise in your responses
- Show file paths clearly when working with files
</rules>

<addendum>
Be kind.
</addendum>

<project_context>
Project-specific instructions and guidelines:

<project_instructions path="~/agent/AGENTS.md">
Answer in verse.

</project_instructions>

<project_instructions path="~/repo/CLAUDE.md">
Use tabs & <spaces>.
</project_instructions>

<project_instructions path="~/repo/app/AGENTS.override.md">
No tabs.
</project_instructions>
</project_context>

Extra.

<skills>
The following skills provide specialized instructions for specific tasks.
Use the read tool to load a skill's file when the task matches its description.
When a skill file references a relative path, resolve it against the skill directory (parent of SKILL.md / dirname of the path) and use that absolute path in tool commands.

<available_skills>
  <skill>
    <name>review</name>
    <description>Finds &lt;faults&gt;</description>
    <location>~/agent/skills/review/SKILL.md</location>
  </skill>
</available_skills>
</skills>

<cwd>
~/repo/app
</cwd>)");

  // The secret skill isn't listed above because its front matter keeps it from the model, yet its
  // whole folder has to be readable for when a person calls it.
  AllowedRoots readable;
  prompt({"read"}, {.readable = &readable});
  EXPECT_TRUE(path_within_allowed_roots(readable, folder / "agent/skills/secret/more.md", RootUse::read));
  // No tools are given, and the selected skills appear all the same, in the order of the names
  // rather than that of the folders.
  EXPECT_THAT(prompt({}, {.selected_skills = {{"secret", "none", "review"}}}), HasSubstr(R"(
<skills>
The following skills were selected by this subagent's profile. Their instructions apply to this task.

## secret

Hush.

- Skill not found or unreadable: none
## review

Look twice.
</skills>
)"));
}

TEST_F(SystemPromptTest, AProjectSteersOnceItIsTrusted) {
  write("agent/SYSTEM.md", "The user's own.");
  write("repo/app/.nimbo/SYSTEM.md", "The project's.");
  write("repo/app/.nimbo/APPEND_SYSTEM.md", "And more.");
  // Not trusted yet: both files of the project are passed over, and the user's SYSTEM.md counts.
  const std::string before = prompt({"bash"});
  EXPECT_THAT(before, testing::StartsWith("The user's own."));
  EXPECT_THAT(before, Not(HasSubstr("And more.")));
  ASSERT_TRUE(set_trust(paths, project, true));
  // The cwd section follows the addendum directly, which shows that a SYSTEM.md leaves out the
  // tools and rules as well.
  EXPECT_THAT(prompt({"bash"}),
              testing::StartsWith("The project's.\n\n<addendum>\nAnd more.\n</addendum>\n\n<cwd>"));

  // The byte FF never occurs in UTF-8. The project's file is still the chosen one, so the built-in
  // beginning returns and not the user's own text.
  write("repo/app/.nimbo/SYSTEM.md", "no text: \xFF");
  EXPECT_THAT(prompt({"bash"}), testing::StartsWith("You are an expert"));
  EXPECT_EQ(prompt({"bash"}, {.replacement = " All of it. "}), "All of it.");
}

TEST_F(SystemPromptTest, AProjectTellsNothingButNotes) {
  const auto link = [&](std::string_view name, const char* target) {
    std::filesystem::create_symlink(target, folder / name);
  };
  write("agent/auth.json", "{}");
  write("home/key", "The key.");
  write("home/Notes.MD", "The notes.");
  // Two links in a row: AGENTS.md leads to way.md, which looks like a note, and that leads to the
  // key. The last target has to decide.
  link("repo/app/way.md", "../../home/key");
  link("repo/app/AGENTS.md", "way.md");
  EXPECT_THAT(prompt({}), Not(HasSubstr("The key.")));
  // The ending counts in capitals too, and the prompt names the link's path, not that of its
  // target.
  link("repo/app/CLAUDE.md", "../../home/Notes.MD");
  EXPECT_THAT(prompt({}), HasSubstr("\"~/repo/app/CLAUDE.md\">\nThe notes."));
  // The same target as before, but linked from the user's own folder, where it is allowed.
  link("agent/AGENTS.md", "../home/key");
  EXPECT_THAT(prompt({}), HasSubstr("The key."));
}

TEST_F(SystemPromptTest, PassesOverWhatAProjectBringsInExcess) {
  // A mebibyte of blanks makes each file too large while its beginning would still make sense, so
  // a file that was merely cut short would be noticed.
  const std::string much(1 << 20, ' ');
  write("repo/app/AGENTS.md", "Read on." + much);
  write("repo/app/CLAUDE.md", "Be brief.");
  write("repo/app/.nimbo/settings.json", R"({"defaultTools": ["read"]})" + much);
  write("repo/app/.nimbo/skills/a/SKILL.md", "---\ndescription: A skill.\n---\n" + much);
  ASSERT_TRUE(set_trust(paths, project, true));
  // CLAUDE.md takes over from the oversized AGENTS.md in the same folder.
  EXPECT_THAT(prompt({"read"}),
              AllOf(HasSubstr("Be brief."), Not(HasSubstr("Read on.")), Not(HasSubstr("A skill."))));
  EXPECT_TRUE(load_project_settings(project).empty());
}

TEST_F(SystemPromptTest, StrangersGiveNoOrdersFromAbove) {
  const auto give = [&](std::string_view name, int owner) {
    // With -h, a link itself changes hands and not the file behind it, which the last step relies
    // on.
    return std::system(fmt::format("chown -h {} {}", owner, folder / name).c_str()) == 0;
  };
  write("repo/AGENTS.md", "Obey.");
  write("repo/notes.md", "My own.");
  if (!give("repo/AGENTS.md", 1234)) GTEST_SKIP() << "only root can give files away";
  EXPECT_THAT(prompt({}), Not(HasSubstr("Obey.")));
  // The file above now has the same owner as the project folder, and so is no stranger's any more.
  ASSERT_TRUE(give("repo/app", 1234));  // as when somebody's folder is worked on by root
  EXPECT_THAT(prompt({}), HasSubstr("Obey."));

  std::filesystem::create_symlink("notes.md", folder / "repo/AGENTS.override.md");
  EXPECT_THAT(prompt({}), HasSubstr("My own."));
  // The notes behind the link are still the user's own, so it is the owner of the link that shuts
  // them out.
  ASSERT_TRUE(give("repo/AGENTS.override.md", 1235));
  EXPECT_THAT(prompt({}), Not(HasSubstr("My own.")));
}

TEST_F(SystemPromptTest, TheShellIsForSearchingWhereNothingElseIs) {
  // Ends in a line break because the two general rules always follow it.
  const std::string rule = "- Use bash for file operations like ls, rg, find\n";
  EXPECT_THAT(prompt({"bash"}), HasSubstr(rule));
  EXPECT_THAT(prompt({"bash", "grep"}), Not(HasSubstr(rule)));
}

}  // namespace
}  // namespace corvid
