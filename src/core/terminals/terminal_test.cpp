#include "core/terminals/terminal.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <cstdlib>

#include "core/terminals/registry.h"
#include "core/terminals/shell.h"
#include "os/file.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

const CancelToken& no_cancel = CancelToken::none();

TEST(Scrollback, KeepsTheNewestWholeCharacters) {
  Scrollback text(40'000);
  std::string all;
  for (int i = 0; i < 30'000; ++i) {
    const std::string_view piece = i % 3 == 0 ? "é" : i % 3 == 1 ? "a" : "€uro";
    text.add(piece);
    all += piece;
  }
  EXPECT_EQ(text.end(), all.size());
  EXPECT_LE(text.end() - text.begin(), 40'000u);
  EXPECT_GT(text.end() - text.begin(), 39'997u);
  for (const size_t back : {39'000, 20'000, 1, 0})
    EXPECT_EQ(text.text(text.end() - back, text.end() - back / 2),
              all.substr(all.size() - back, back - back / 2));
}

// Runs a script in place of a shell.
class TerminalTest : public testing::Test {
 protected:
  ~TerminalTest() override { unsetenv("CORVID_TERMINAL_SHELL"); }

  void use_script(const std::string& script) {
    const std::string file = folder_ / "script";
    ASSERT_TRUE(write_file(file, "#!/bin/bash\n" + script));
    ASSERT_EQ(chmod(file.c_str(), 0700), 0);
    setenv("CORVID_TERMINAL_SHELL", file.c_str(), 1);
  }
  std::unique_ptr<Terminal> start(const std::string& script) {
    use_script(script);
    return *Terminal::start(folder_.path(), {});
  }

  /// All that comes until the shell has ended, as one who follows it gets it.
  static std::string follow(const Terminal& terminal) {
    std::string text;
    for (uint64_t seen = 0;;) {
      const Terminal::Output output = terminal.wait_for_output(seen, false, no_cancel);
      if (output.cut) text = "...";
      text += output.text;
      seen = output.end;
      if (output.exit_code) return text + fmt::format("exit {}", *output.exit_code);
    }
  }

  static void wait_for(const Terminal& terminal, std::string_view text) {
    uint64_t seen = 0;
    while (!terminal.output().text.contains(text))
      seen = terminal.wait_for_output(seen, false, no_cancel).end;
  }

  const TemporaryFolder folder_;
};

TEST_F(TerminalTest, TellsTheLastLinesBeforeTheEnd) {
  const auto terminal = start("seq 5000 | tail -2; sleep 1000 & exit 3");
  EXPECT_EQ(follow(*terminal), "4999\r\n5000\r\nexit 3");
  EXPECT_EQ(follow(*terminal), "4999\r\n5000\r\nexit 3");
  EXPECT_FALSE(terminal->write("late"));
}

TEST_F(TerminalTest, WhoeverFollowsMissesNothingThatIsKept) {
  const auto terminal = start("stty -echo; echo ready; read; seq 30000");
  TaskGroup followers;
  std::string expected;
  for (int i = 1; i <= 30'000; ++i) expected += fmt::format("{}\r\n", i);
  for (int follower = 0; follower < 4; ++follower)
    (void)followers.start("follow",
                          [&] { EXPECT_TRUE(follow(*terminal) == "ready\r\n" + expected + "exit 0"); });
  wait_for(*terminal, "ready");
  EXPECT_TRUE(terminal->write("\n"));
  followers.wait();
}

TEST_F(TerminalTest, IsBusyWhileTheShellHasAProgramInFront) {
  const auto terminal = start("exec bash --norc -i");
  const auto type = [&](const std::string& line, std::string_view answer) {
    EXPECT_TRUE(terminal->write(line + "\n"));
    wait_for(*terminal, answer);
  };
  // Answers are written so that what is typed doesn't hold them.
  type("echo re''ady; sleep 1000 &", "ready\r\n");
  EXPECT_FALSE(terminal->is_busy());
  type("sh -c 'echo be''gun; read line; echo en''ded'", "begun");
  EXPECT_TRUE(terminal->is_busy());
  type("", "ended");
  type("echo ag''ain", "again");
  EXPECT_FALSE(terminal->is_busy());
}

TEST_F(TerminalTest, TakesNoMoreKeysThanMayWait) {
  const auto terminal = start("stty raw -echo; echo ready; sleep 1000");
  wait_for(*terminal, "ready");
  EXPECT_TRUE(terminal->write(std::string(Terminal::waiting_input, 'x')));
  EXPECT_EQ(terminal->write(std::string(Terminal::waiting_input, 'x')).error().kind, ErrorKind::busy);
}

TEST_F(TerminalTest, TypesInOrderWhatDoesNotFitAtOnce) {
  const auto terminal =
      start("stty raw -echo; echo ready; until [ -e go ]; do :; done; head -c 6000000 > all");
  wait_for(*terminal, "ready");
  uint64_t typed = 0;
  std::string expected;
  while (typed < 6) {
    expected.clear();
    for (uint64_t number = 0; number < 6; ++number) {
      const std::string text(1'000'000, static_cast<char>('a' + number));
      typed = terminal->write_once({.page = "page", .number = number, .text = text}).value();
      expected += text;
    }
    EXPECT_GE(typed, 4u);
    EXPECT_TRUE(write_file(folder_ / "go", ""));
  }
  EXPECT_EQ(follow(*terminal), "ready\nexit 0");
  EXPECT_TRUE(read_file(folder_ / "all").value() == expected);
}

TEST_F(TerminalTest, LetsOneBrowserAnswerPrograms) {
  const auto terminal = start("stty -echo; echo ready; read line; echo $line");
  wait_for(*terminal, "ready");
  uint64_t number = 0;
  const auto answer = [&](const std::string& browser) {
    EXPECT_EQ(terminal->write_once({"page", number, browser + " ", {}, browser, true}), number + 1);
    ++number;
  };
  answer("any");
  EXPECT_TRUE(terminal->write_once({"desk", 0, "typed ", TerminalSize{}, "desk"}));
  answer("phone");
  answer("desk");
  EXPECT_TRUE(terminal->write_once({"phone", 0, "here\n", {}, "phone"}));
  EXPECT_EQ(follow(*terminal), "ready\r\nany typed desk here\r\nexit 0");
}

TEST_F(TerminalTest, TwoWhoWantTheSameIdGetOneShell) {
  TerminalRegistry terminals;
  use_script("echo started >> log; sleep 1000");
  {
    TaskGroup both;
    for (int i = 0; i < 2; ++i)
      (void)both.start("open", [&] { EXPECT_EQ(terminals.open(folder_.path(), {}, "a"), "a"); });
  }
  const auto terminal = terminals.find("a");
  EXPECT_EQ(terminals.list().size(), 1u);
  EXPECT_TRUE(terminals.close("a"));
  EXPECT_FALSE(terminals.close("a"));
  EXPECT_TRUE(terminal->wait_for_output(0, true, no_cancel).closed);
  setenv("CORVID_TERMINAL_SHELL", "no-such-shell", 1);
  EXPECT_THAT(terminals.open(folder_.path(), {}).error().message,
              HasSubstr("spawn shell (no-such-shell, cwd /"));
}

TEST_F(TerminalTest, ChoosesAShellThatLetsPeopleIn) {
  struct Case {
    const char *chosen, *shell;
    std::string program;
    size_t arguments;
  };
  const std::string account = choose_terminal_shell();
  for (const Case& c : {Case{" bash  ", "/bin/sh", "bash", 3}, Case{"  ", "/bin/sh", "/bin/sh", 0},
                        Case{"D:/tools/PWSH.EXE", "", "D:/tools/PWSH.EXE", 1}}) {
    setenv("CORVID_TERMINAL_SHELL", c.chosen, 1);
    setenv("SHELL", c.shell, 1);
    const ProcessCommand command = terminal_shell_command("/");
    EXPECT_EQ(command.program, c.program);
    EXPECT_EQ(command.arguments.size(), c.arguments);
  }
  unsetenv("CORVID_TERMINAL_SHELL");
  for (const char* refusing : {"/usr/sbin/nologin", "/bin/false", "/nowhere/zsh"}) {
    setenv("SHELL", refusing, 1);
    EXPECT_NE(choose_terminal_shell(), refusing);
  }
}

}  // namespace
}  // namespace corvid
