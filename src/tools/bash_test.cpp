#include <gmock/gmock.h>
#include <sys/stat.h>

#include <fstream>

#include "base/task.h"
#include "base/text.h"
#include "os/path.h"
#include "tools/shell.h"
#include "tools/tool_fixture.h"
#include "tools/truncation.h"

namespace corvid {
namespace {

using testing::HasSubstr;

struct BashTool : testing::Test, ToolFixture {
  AgentToolOutcome bash(const std::string& command) {
    return run(bash_tool, write_json(JsonObject{{"command", command}}));
  }
  std::string text(const std::string& command) {
    return call(bash_tool, write_json(JsonObject{{"command", command}}));
  }
};

TEST_F(BashTool, TellsHowTheCommandEnded) {
  const std::pair<const char*, std::string> cases[] = {
      {"pwd", folder.path() + "\n"},
      {"true", "(no output)"},
      {"cat; echo out; echo err >&2", "out\nerr\n"},
      {R"(printf 'a\n1 %%'; sleep 0.1; printf '\r2 %%'; sleep 0.1; printf '\r3 %%\nb')", "a\n3 %\nb"},
      {"exit 3", "tool error: Command exited with code 3"},
      {"echo x; exit 3", "tool error: x\n\n\nCommand exited with code 3"},
      {"kill -9 $$", "tool error: Command exited with code 137"},
      {"sleep 5 & echo started", "started\n"},
  };
  for (const auto& [command, answer] : cases) EXPECT_EQ(text(command), answer) << command;

  EXPECT_EQ(call(bash_tool, R"({"command":"sleep 1000","timeout":0.2})"),
            "tool error: Command timed out after 0.2s");
  EXPECT_EQ(call(bash_tool, R"({"command":"touch x","timeout":0})"),
            "tool error: Invalid timeout: must be a finite number of seconds");
  EXPECT_EQ(call(bash_tool, R"({"command":"touch x","timeout":2147483.648})"),
            "tool error: Invalid timeout: maximum is 2147483.647 seconds");
  EXPECT_THAT(call(bash_tool, R"({"command":"touch x\u0000y"})"),
              HasSubstr("spawn_error: failed to spawn shell"));
  EXPECT_FALSE(exists(folder / "x"));
}

TEST_F(BashTool, RunsCommandsOfAnyLength) {
  context.session_variables = [] { return Environment{{"NIMBO_MODEL", "m"}}; };
  const std::string long_text(200'000, 'x');
  EXPECT_EQ(text("echo '" + long_text + "' | wc -c\necho \"$NIMBO_MODEL $#\"\nexit 0"), "200001\nm 0\n");
}

TEST_F(BashTool, GitOpensNoEditorButTheOneThatTheCommandNames) {
  setenv("EDITOR", "it's vim", 1);
  text(
      "git init -q 'a b'; cd 'a b'; git config user.name a; git config user.email a; "
      "git config core.editor 'sleep 1000'; git config sequence.editor 'sleep 1000'; touch x; git add x; git "
      "commit -q -m old");
  const std::pair<const char*, const char*> cases[] = {
      {"git commit", "old\n"},
      {"git commit --amend", "old\n"},
      {"GIT_EDITOR=\"sed -i 's/o/1 /'\" git commit --amend", "1 ld\n"},
      {"EDITOR=\"sed -i 's/1 /2 /'\" git commit --amend", "2 ld\n"},
      {"VISUAL=\"sed -i 's/2 /3 /'\" git commit --amend", "3 ld\n"},
      {"git -c core.editor=\"sed -i 's/3 /4 /'\" commit --amend", "4 ld\n"},
      {"git rebase -i --root", "4 ld\n"},
      {"EDITOR=\"sed -i 's/^pick/reword/; s/^4/5/'\" git rebase -i --root", "5 ld\n"},
      {"git -c sequence.editor=\"sed -i '/^pick/a exec git commit --amend -m 6'\" rebase -i --root", "6\n"},
  };
  for (const auto& [command, message] : cases)
    EXPECT_EQ(text(fmt::format("cd 'a b'; {} &> /dev/null; git log -1 --format=%s", command)), message)
        << command;
  unsetenv("EDITOR");
}

TEST_F(BashTool, TellsTheModelItsTimeout) {
  context.timeout_seconds = 2.5;
  const SharedTool tool = new_builtin_tool(bash_tool, context);
  EXPECT_THAT(tool->definition().description, HasSubstr("file. Defaults to a 2.5-second timeout; provide"));
  EXPECT_EQ(tool->definition().parameters->at_pointer("/properties/timeout/description"),
            "Timeout in seconds (optional, defaults to 2.5 seconds).");
}

TEST_F(BashTool, KeepsTheEndAndSavesTheWhole) {
  const auto result = bash("seq 100000; printf '\\u2500%.0s' {1..40}").value();
  const std::string path(*string_member(*result.details, "full_output_path"));
  const std::string saved = read_file(path).value();
  EXPECT_THAT(saved, testing::StartsWith("1\n2\n3\n"));
  EXPECT_EQ(TextSize(saved).lines(), 100'001u);
  EXPECT_TRUE(is_utf8(saved));
  EXPECT_THAT(join_text_parts(result.content, ""),
              testing::AllOf(testing::StartsWith("98002\n"),
                             testing::EndsWith(
                                 "\n\n[Showing lines 98002-100001 of 100001. Full output: " + path + "]")));
  EXPECT_TRUE(remove_tree(parent_path(path)));
}

TEST_F(BashTool, TellsTheLengthOfALongLine) {
  const auto result = bash("head -c 204800 /dev/zero | tr '\\0' x; echo").value();
  EXPECT_THAT(join_text_parts(result.content, ""),
              HasSubstr("x\n\n[Showing last (50.0)KB of line 1 (line is (200.0)KB). Full output: /"));
  EXPECT_TRUE(remove_tree(parent_path(std::string(*string_member(*result.details, "full_output_path")))));
}

TEST_F(BashTool, AnswersWhatWasPrintedBeforeItWasStopped) {
  const std::string pipe = folder / "pipe";
  ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
  CancelToken cancel;
  TaskGroup tasks;
  (void)tasks.start("stop", [&] {
    std::ifstream(pipe).get();  // waits for the command
    cancel.cancel();
  });
  EXPECT_EQ(call(bash_tool, R"({"command":"echo out; echo > pipe; sleep 1000"})", cancel),
            "tool error: out\n\n\nCommand aborted");
}

TEST(Shell, CollectsTheEndOfEachStream) {
  const auto result = run_shell_command("head -c 200000 /dev/zero | tr '\\0' x; echo e >&2; exit 2",
                                        {.directory = "/"}, CancelToken::none());
  ASSERT_TRUE(result);
  EXPECT_EQ(result->exit_code, 2);
  EXPECT_EQ(result->output, std::string(102'400, 'x'));
  EXPECT_EQ(result->errors, "e\n");
  EXPECT_TRUE(result->truncated);
  EXPECT_EQ(run_shell_command("true", {.directory = "/no folder"}, CancelToken::none()).error().text(),
            "spawn_error: Working directory does not exist: /no folder");
  EXPECT_EQ(find_bash("/no bash").error().message, "Custom shell path not found: /no bash");
}

}  // namespace
}  // namespace corvid
