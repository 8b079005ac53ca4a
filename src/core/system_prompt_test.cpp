/*
 * Builds system prompts from instruction files in a temporary folder and compares the text. The
 * fixture sets up an agent folder and a project nested in a repository, and evens out what differs
 * between machines. The tests cover the order of the sections, which file wins over which, the
 * effect of trust, and a rule that depends on the tools at hand.
 */
#include "core/system_prompt.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "core/trust.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

using testing::HasSubstr;
using testing::Not;

class SystemPromptTest : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(create_folders(project)); }
  void write(std::string_view name, std::string_view text) const {
    ASSERT_TRUE(write_file(folder / name, text));
  }
  // The temporary folder has another path in each run, so it is replaced by "~" to allow a
  // comparison with fixed text.
  std::string prompt(const std::vector<std::string>& tools, const SystemPromptOptions& options = {}) const {
    std::string text = build_system_prompt(paths, project, tools, options);
    // This machine may have an engine, whose documentation is named then.
    if (const size_t docs = text.find("<docs>"); docs != std::string::npos)
      text.erase(docs, text.find("<addendum>") - docs);
    return replace_all(text, folder.path(), "~");
  }

  // The order matters: members are initialized as declared, and both others are made from this
  // folder.
  const TemporaryFolder folder;
  const AgentPaths paths = resolve_agent_paths(folder / "agent", {}).value();
  const std::string project = folder / "repo/app";
};

// The expected text also pins down what is left out: the unknown tool mcp_search, the blank extra
// section, and AGENTS.md beside its override. The addendum is trimmed, while the instruction files
// keep their line breaks and their "&" and "<" as written.
TEST_F(SystemPromptTest, TellsAllThereIsToKnow) {
  write("agent/AGENTS.md", "Answer in verse.\n");
  write("agent/APPEND_SYSTEM.md", "\nBe kind.\n");
  write("repo/CLAUDE.md", "Use tabs & <spaces>.");
  write("repo/app/AGENTS.override.md", "No tabs.");
  write("repo/app/AGENTS.md", "Overridden.");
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

<cwd>
~/repo/app
</cwd>)");
}

TEST_F(SystemPromptTest, AProjectSteersOnceItIsTrusted) {
  write("agent/SYSTEM.md", "The user's own.");
  write("repo/app/.nimbo/SYSTEM.md", "The project's.");
  write("repo/app/.nimbo/APPEND_SYSTEM.md", "And more.");
  const std::string before = prompt({"bash"});
  EXPECT_THAT(before, testing::StartsWith("The user's own."));
  EXPECT_THAT(before, Not(HasSubstr("And more.")));
  // The files stay the same. Trust alone makes the project's prompt replace the user's, and brings
  // in its addendum.
  ASSERT_TRUE(set_trust(paths, project, true));
  EXPECT_THAT(prompt({"bash"}),
              testing::StartsWith("The project's.\n\n<addendum>\nAnd more.\n</addendum>\n\n<cwd>"));

  // The byte FF never occurs in UTF-8. The prompt then starts with the built-in text, not with the
  // user's SYSTEM.md.
  write("repo/app/.nimbo/SYSTEM.md", "no text: \xFF");
  EXPECT_THAT(prompt({"bash"}), testing::StartsWith("You are an expert"));
  // A replacement is the whole prompt: the addendum, which still lies in the project, and the
  // folder are left out.
  EXPECT_EQ(prompt({"bash"}, {.replacement = " All of it. "}), "All of it.");
}

TEST_F(SystemPromptTest, TheShellIsForSearchingWhereNothingElseIs) {
  // The rule goes away as soon as grep is there to search with.
  const std::string rule = "- Use bash for file operations like ls, rg, find\n";
  EXPECT_THAT(prompt({"bash"}), HasSubstr(rule));
  EXPECT_THAT(prompt({"bash", "grep"}), Not(HasSubstr(rule)));
}

}  // namespace
}  // namespace corvid
