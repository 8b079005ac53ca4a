/*
 * Runs real programs, mostly small shell scripts, and checks their output, their exit codes and
 * what is left of them afterwards. Many scripts print process ids, which are turned into process
 * descriptors while the processes still run, so that their end can be seen later even if an id is
 * used again. For programs in a terminal one thread waits for the child and collects what it
 * shows, while the test types and reads under a lock. The disabled tests are no tests by
 * themselves: others run them in a second copy of this program, which is given another user or
 * gets killed.
 */
#include "os/process.h"

#include <gmock/gmock.h>
#include <poll.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "base/task.h"
#include "os/child_guard.h"
#include "os/file.h"
#include "os/process_tree.h"
#include "os/spawn.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

// Before main: a test program is guarded as the real one is.
[[gnu::constructor]] void start_guarded(int argument_count, char** arguments) {
  // glibc hands a constructor the same arguments as main.
  guard_children(argument_count, arguments);
}

using namespace std::chrono_literals;
using testing::HasSubstr;

const CancelToken& no_cancel = CancelToken::none();

ProcessCommand shell(std::string script) {
  return {.program = "sh", .arguments = {"-c", std::move(script)}};
}

// Takes its ids from what a test program has printed, and so must be made while they still run.
class Watched {
 public:
  // Reading stops at the first thing that is no number, so " 12 34 ." gives two. An id whose
  // process can't be opened keeps its place as an empty descriptor, and so the count is that of
  // the ids.
  explicit Watched(const std::string& ids) {
    std::istringstream text(ids);
    for (pid_t id; text >> id;) processes_.push_back(open_process(id));
  }
  size_t count() const { return processes_.size(); }
  // Waits for those that are still ending, up to 30 seconds for each in turn. The descriptor of a
  // process becomes readable when it ends; a poll that runs out returns 0 and makes the answer
  // false.
  bool all_end() const {
    return std::ranges::all_of(processes_, [](const Descriptor& process) {
      if (!process) return true;  // before it could be watched
      pollfd event{process.get(), POLLIN, 0};
      return poll(&event, 1, 30'000) == 1;
    });
  }

 private:
  std::vector<Descriptor> processes_;
};

TEST(RunProcess, AnswersWhatTheProgramDid) {
  const ProcessCommand command{
      .program = "sh",
      .arguments = {"-c", R"(pwd; echo "$1$X"; cat; echo bad >&2; kill -9 $$)", "sh", "a b"},
      .directory = "/usr",
      .environment = Environment{{"X", "'"}}};
  // The argument with a space and the variable with a quote must arrive as they are, which shows
  // that no shell comes between. `cat` returns at once because the input is empty, and the shell
  // then kills itself with signal 9.
  const auto result = run_process(command, {}, no_cancel);
  ASSERT_TRUE(result) << result.error().message;
  EXPECT_EQ(result->output, "/usr\na b'\n");
  EXPECT_EQ(result->errors, "bad\n");
  EXPECT_EQ(result->exit_code, 128 + 9);
}

TEST(RunProcess, NamesWhatCannotBeStarted) {
  EXPECT_EQ(run_process({.program = "no-such-program"}, {}, no_cancel).error().message,
            "no-such-program: No such file or directory");
  EXPECT_EQ(run_process({.program = "/etc/passwd"}, {}, no_cancel).error().message,
            "/etc/passwd: Permission denied");
  EXPECT_EQ(run_process({.program = "true", .directory = "/nowhere"}, {}, no_cancel).error().message,
            "/nowhere: No such file or directory");
  // The length of 8 keeps the null byte and the letter behind it in the string. A program's
  // argument ends at its first null byte, so this one can't be handed over whole and is refused.
  EXPECT_EQ(run_process(shell(std::string("echo a\0b", 8)), {}, no_cancel).error().kind, ErrorKind::invalid);
  EXPECT_EQ(start_detached({.program = "/nowhere/browser"}).error().message,
            "/nowhere/browser: No such file or directory");
}

TEST(RunProcess, ReadsBothStreamsWhileTheyAreFlooded) {
  // Both amounts are far beyond what a pipe holds. Were one stream read to its end before the
  // other, the program would block on the second and never close the first.
  const auto flood = shell("head -c 9000000 /dev/zero & head -c 8000000 /dev/zero >&2; wait");
  const auto result = run_process(flood, {.errors = 5}, no_cancel);
  ASSERT_TRUE(result);
  EXPECT_EQ(result->output.size(), 9'000'000u);
  EXPECT_EQ(result->errors.size(), 5u);
  // Only output beyond its limit counts as truncated; errors beyond theirs are dropped and the
  // program goes on.
  EXPECT_FALSE(result->truncated);
}

TEST(RunProcess, EndsWhatPrintsTooMuchOrTakesTooLong) {
  // `yes` never ends by itself. The third byte fills the room, what follows fires the token inside
  // `run_process`, and the result is still a success, because the caller's own token hasn't fired.
  const auto cut = run_process({.program = "yes"}, {.output = 3}, no_cancel);
  ASSERT_TRUE(cut);
  EXPECT_TRUE(cut->truncated);
  EXPECT_EQ(cut->output, "y\ny");
  EXPECT_EQ(run_process({.program = "sleep", .arguments = {"1000"}}, {.timeout = 20ms}, no_cancel).error(),
            (Error{"command timed out after 20ms", ErrorKind::timed_out}));
}

TEST(RunProcess, ManyThreadsLeakNoDescriptors) {
  const auto open_descriptors = [] {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
  };
  // One run comes before the count, so that anything the first run opens for good isn't taken for
  // a leak.
  EXPECT_TRUE(run_process({.program = "true"}, {}, no_cancel));
  const auto before = open_descriptors();
  std::atomic<int> good = 0;
  {
    TaskGroup group;
    for (int thread = 0; thread < 8; ++thread)
      (void)group.start("run", [&] {
        for (int i = 0; i < 25; ++i) {
          // The fourth is the one that it reads the folder with.
          const auto result = run_process({.program = "ls", .arguments = {"/proc/self/fd"}}, {}, no_cancel);
          // A descriptor that another thread has open at this moment, such as the end of a pipe,
          // would show up as a further number if the child inherited it.
          if (result && result->output == "0\n1\n2\n3\n") ++good;
        }
      });
    group.wait();
  }
  EXPECT_EQ(good, 8 * 25);
  EXPECT_EQ(open_descriptors(), before);
}

TEST(RunProcess, ManyOpenFilesAreForUsAlone) {
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  // The soft limit is lowered first, so that there is something to raise. Afterwards this process
  // must have the hard limit, while the child still sees the 200 from before.
  limit.rlim_cur = 200;
  setrlimit(RLIMIT_NOFILE, &limit);
  allow_many_open_files();
  const auto result = run_process(shell("ulimit -n"), {}, no_cancel);
  getrlimit(RLIMIT_NOFILE, &limit);
  EXPECT_EQ(limit.rlim_cur, limit.rlim_max);
  EXPECT_EQ(result.value().output, "200\n");
}

// The shell and its first child ignore SIGTERM; the second child has left the group and session.
constexpr auto stubborn = R"(trap '' TERM
sleep 1000 & echo $! $$
setsid sh -c 'echo $$; sleep 1000; true' &
wait; sleep 1000)";

TEST(ChildProcess, CancellingEndsAllThatItStarted) {
  // Without grace all are killed at once. With 20 ms SIGTERM comes first, the script ignores it,
  // and only the kill after the grace ends it.
  for (const auto grace : {0ms, 20ms}) {
    const CancelToken cancel;
    std::string ids;
    std::optional<Watched> watched;
    ChildOptions options{.on_output =
                             [&](std::string_view bytes) {
                               ids += bytes;
                               // One line holds two ids and the other one, in either order.
                               // Cancelling before both have come would miss a process that the
                               // script has yet to start.
                               if (std::ranges::count(ids, '\n') < 2) return;
                               watched.emplace(ids);
                               cancel.cancel();
                             },
                         .grace = grace};
    ChildProcess child = *ChildProcess::start(shell(stubborn), std::move(options));
    EXPECT_EQ(child.wait(cancel).error().kind, ErrorKind::cancelled);
    EXPECT_EQ(watched->count(), 3u);
    EXPECT_TRUE(watched->all_end());
  }
}

TEST(ChildProcess, ProcessesInTheBackgroundDoNotHoldUpTheResult) {
  for (const auto left_running : {LeftRunning::awaited, LeftRunning::kept, LeftRunning::ended}) {
    std::optional<Watched> watched;
    pid_t id = 0;
    ChildOptions options{.on_output =
                             [&](std::string_view bytes) {
                               watched.emplace(std::string(bytes));
                               id = std::stoi(std::string(bytes));
                             },
                         .left_running = left_running};
    // The sleep holds the output open, so the wait lasts until this time and then ends the sleep.
    // The result is 7 all the same and no time-out, since the shell itself had ended before.
    if (left_running == LeftRunning::awaited) options.timeout = 2s;
    ChildProcess child = *ChildProcess::start(shell("sleep 1000 & echo $!; exit 7"), std::move(options));
    EXPECT_EQ(child.wait(no_cancel), 7);
    if (left_running == LeftRunning::kept) {
      // Zero means that the process was still there after the wait had returned. It also has to
      // end now, or the check below would wait in vain.
      EXPECT_EQ(kill(id, SIGKILL), 0);
    }
    EXPECT_TRUE(watched->all_end());
  }
}

TEST(ChildProcess, IsWrittenToWhileItsOutputIsRead) {
  std::string output;
  std::optional<ChildProcess> child;
  // It must outlive the thread that starts it.
  std::thread([&] {
    child = *ChildProcess::start(
        {.program = "cat"},
        {.on_output = [&](std::string_view bytes) { output += bytes; }, .takes_input = true});
  }).join();
  TaskGroup group;
  (void)group.start("wait", [&] { EXPECT_EQ(child->wait(no_cancel), 0); });
  {
    TaskGroup writers;
    // Four threads with five lines each make the 20 lines counted below. A line is larger than a
    // pipe's 64 KiB, so the rest of it has to wait in our memory, where lines of different threads
    // could get mixed.
    for (const char letter : {'a', 'b', 'c', 'd'})
      (void)writers.start("write", [&, letter] {
        std::string line(300'001, letter);
        line.back() = '\n';
        for (int i = 0; i < 5; ++i) EXPECT_TRUE(child->write(line));
      });
    writers.wait();
  }
  // Only after all writers are done: `cat` ends when its input does, and with it the wait in the
  // other thread.
  child->close_input();
  group.wait();
  EXPECT_EQ(output.size(), 20 * 300'001u);
  // Whole lines: the letter changes at line ends only.
  for (size_t at = 0; at < output.size(); at += 300'001)
    EXPECT_EQ(output.find_first_not_of(output[at], at), at + 300'000);
  // The wait has closed the input when it returned.
  EXPECT_FALSE(child->write("late"));
}

TEST(ChildProcess, TakesNoMoreInputThanMayWait) {
  const TemporaryFolder folder;
  const std::string go = folder / "go";
  ChildProcess child = *ChildProcess::start(shell("until [ -e " + go + " ]; do sleep 0.01; done; wc -c"),
                                            {.takes_input = true, .input_room = 200'000});
  // Nothing is read before the file exists. The pipe takes 65,536 bytes and 134,464 wait. Another
  // 190,000 would make 324,464, more than the room of 200,000, so they are refused whole; a single
  // byte still fits and brings the total to 200,001.
  EXPECT_TRUE(child.write(std::string(200'000, 'x')));
  EXPECT_EQ(child.write(std::string(190'000, 'x')).error().kind, ErrorKind::busy);
  EXPECT_EQ(child.write("\n"), 200'001u);
  EXPECT_LT(child.taken_input(), 200'001u);
  EXPECT_TRUE(write_file(go, ""));
  child.close_input();
  EXPECT_EQ(child.wait(no_cancel), 0);
  EXPECT_EQ(child.taken_input(), 200'001u);
}

TEST(ChildProcess, PiecesNeverCutACharacter) {
  std::vector<std::string> pieces;
  std::optional<ChildProcess> child;
  const auto on_output = [&](std::string_view bytes) {
    pieces.emplace_back(bytes);
    // The third piece comes when the program is at its end and reads no more.
    if (pieces.size() == 3) return;
    EXPECT_TRUE(child->write("go on\n"));
  };
  // The octal 303 and 251 are the two bytes of é. The first is held back while "a" is passed on,
  // and the answer to "a" lets the script print the second. The last 303 never gets its other half
  // and is delivered as it is once the output ends.
  child = *ChildProcess::start(shell(R"(printf 'a\303'; read line; printf '\251'; read line; printf '\303')"),
                               {.on_output = on_output, .takes_input = true});
  EXPECT_EQ(child->wait(no_cancel), 0);
  EXPECT_THAT(pieces, testing::ElementsAre("a", "é", "\303"));
}

TEST(ChildProcess, CallsBackAtTheTimeAskedFor) {
  const CancelToken cancel;
  const auto due = std::chrono::steady_clock::now() + 30ms;
  // The program prints nothing, so only the time returned by the first call can bring about a
  // second one. That one finds the time reached and fires the token; without it the wait would
  // last as long as the sleep.
  ChildProcess child = *ChildProcess::start({.program = "sleep", .arguments = {"1000"}}, {.on_round = [&] {
                                              if (std::chrono::steady_clock::now() >= due) cancel.cancel();
                                              return due;
                                            }});
  EXPECT_FALSE(child.wait(cancel));
}

// What a program in a terminal has shown, and a way to wait for it.
class Screen {
 public:
  explicit Screen(ProcessCommand command, std::chrono::milliseconds grace = 0ms)
      : child_(*ChildProcess::start(command, {.on_output = [this](std::string_view bytes) { show(bytes); },
                                              .terminal = TerminalSize{.columns = 90, .rows = 30},
                                              .grace = grace})) {
    (void)task_.start("wait", [this] { end_ = child_.wait(task_.token()); });
  }

  /// Everything up to this text, which mustn't have been seen before.
  std::string read_until(std::string_view text) {
    std::unique_lock lock(mutex_);
    // The search begins where the last one ended, and what comes after the text is kept for the
    // next call. From "ids: 12 34 ." a call for "ids:" and then one for "." get " 12 34 ." from
    // the second.
    const auto end = [&] { return shown_.find(text, read_); };
    EXPECT_TRUE(changed_.wait_for(lock, 30s, [&] { return end() != std::string::npos; })) << shown_;
    const size_t from = std::exchange(read_, end() + text.size());
    return shown_.substr(from, read_ - from);
  }
  void type(std::string_view keys) { EXPECT_TRUE(child_.write(keys)); }
  ChildProcess& child() { return child_; }
  // The task writes `end_` without the lock, so it is read only after the task has ended.
  Result<int> wait() {
    task_.wait();
    return end_;
  }
  // Fires the token that the child is waited for with, which makes the terminal hang up and starts
  // the grace.
  void close() { task_.cancel(); }

 private:
  void show(std::string_view bytes) {
    const std::lock_guard lock(mutex_);
    shown_ += bytes;
    changed_.notify_all();
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::string shown_;
  size_t read_ = 0;
  ChildProcess child_;
  Result<int> end_ = 0;
  // Declared last, and so destroyed first, before the members that its task uses.
  TaskGroup task_;
};

TEST(ChildProcess, HasATerminalOfItsOwn) {
  Screen screen(
      {.program = "bash", .arguments = {"--norc", "-i"}, .environment = Environment{{"PS1", "$ "}}});
  screen.read_until("$ ");
  // What is typed is shown as well, so the commands themselves don't hold what is waited for.
  screen.type("stty size; stty -a | grep -c '[ ]iutf8'; stty -echo\n");
  // The 1 is the count from `grep`; the blank in its pattern keeps out "-iutf8", which would mean
  // that the mode is off. `stty` names the rows before the columns, hence 30 90.
  EXPECT_THAT(screen.read_until("\r\n1\r\n"), HasSubstr("30 90"));
  EXPECT_TRUE(screen.child().resize({.columns = 132, .rows = 50}));
  screen.type("stty size\n");
  screen.read_until("50 132");
  // Opening /dev/tty works only for a process with a controlling terminal, which is where programs
  // ask for passwords.
  screen.type("read -s -p 'Pass''word:' word </dev/tty; echo \"<$word>\"\n");
  screen.read_until("Password:");
  screen.type("secret\n");
  screen.read_until("<secret>");
  const auto press_while_it_sleeps = [&](std::string_view key) {
    // The quotes in the middle keep the typed line from containing the word that is waited for.
    // With `exec` the sleep takes the place of the shell and gets the signal of the key itself.
    screen.type("sh -c 'echo sle''eping; exec sleep 1000'\n");
    screen.read_until("sleeping\r\n");
    screen.type(key);
    screen.read_until("$ ");
    screen.type("echo \"code $?\"\n");
  };
  // Ctrl-C: the terminal sends SIGINT, number 2, to the group in front, and 128 + 2 is 130.
  press_while_it_sleeps("\x03");
  screen.read_until("code 130");
  // Ctrl-Z stops the program with SIGTSTP, number 20, which bash reports as 148. The job stays
  // there, stopped.
  press_while_it_sleeps("\x1a");
  screen.read_until("code 148");
  // Bash refuses a first `exit` while it has stopped jobs and obeys the second. If the job is gone
  // by then, the first is enough.
  screen.type("kill %1; exit 7\nexit 7\n");
  EXPECT_EQ(screen.wait(), 7);
}

TEST(ChildProcess, ATerminalHangsUpBeforeItsProgramsAreKilled) {
  const TemporaryFolder folder;
  Screen screen({.program = "bash",
                 .arguments = {"--norc", "-i"},
                 .environment = Environment{{"PATH", "/usr/bin:/bin"}, {"HISTFILE", folder / "history"}}},
                30s);
  // The inner one reads until the terminal is gone, and then needs a moment.
  screen.type("(trap '' HUP; echo \"ids: $BASHPID $$ .\"; read; sleep 0.1; echo saved > " +
              (folder / "work") + ")\n");
  // The line as it was typed has a quote before "ids:", so only the printed one, at the start of a
  // line, is found.
  screen.read_until("\r\nids:");
  const Watched watched(screen.read_until("."));
  EXPECT_EQ(watched.count(), 2u);
  screen.close();
  EXPECT_EQ(screen.wait().error().kind, ErrorKind::cancelled);
  EXPECT_TRUE(watched.all_end());
  // Bash writes its history when the terminal hangs up, but couldn't if it were killed at once.
  // The word is found in the command typed above.
  EXPECT_THAT(read_file(folder / "history").value(), HasSubstr("saved"));
  EXPECT_EQ(read_file(folder / "work"), "saved\n");
}

TEST(ChildProcess, WhatStaysInTheBackgroundCanGoOnPrinting) {
  const TemporaryFolder folder;
  std::optional<Watched> watched;
  const auto on_output = [&](std::string_view id) { watched.emplace(std::string(id)); };
  // The late lines come after 500 ms, when the wait, which reads on for 100 ms, has returned. With
  // no reader left on the pipes SIGPIPE would end the subshell at its first `echo`, and the file
  // would never be made.
  ProcessCommand command = shell("(sleep 0.5; echo late; echo late >&2; touch fine) & echo $!");
  command.directory = folder.path();
  // The function for errors does nothing, but without one that stream would go to the null device
  // and there would be no second pipe to test.
  ChildProcess child = *ChildProcess::start(
      command, {.on_output = on_output, .on_errors = [](auto) {}, .left_running = LeftRunning::kept});
  EXPECT_EQ(child.wait(no_cancel), 0);
  EXPECT_TRUE(watched->all_end());
  EXPECT_TRUE(exists(folder / "fine"));
}

TEST(ChildProcess, AClosedTerminalLeavesWhatIsProtectedFromThat) {
  const TemporaryFolder folder;
  Screen screen({.program = "bash",
                 .arguments = {"--norc", "-i"},
                 .directory = folder.path(),
                 .environment = Environment{{"PATH", "/usr/bin:/bin"}}},
                500ms);
  // The last one is in front, and doesn't mind that the terminal hangs up.
  screen.type(
      "nohup sleep 1000 & stay=$!; until [ \"$(< /proc/$!/comm)\" = sleep ]; do :; done\n"
      "sleep 1000 & stay+=\" $!\"; disown; sleep 1000 & end=$!\n"
      "sh -c \"trap '' HUP; echo stay: $stay. end: $end \\$\\$ .; exec sleep 1000\"\n");
  screen.read_until("\r\nstay:");
  // Holds the process under `nohup` and the disowned one. The script waits until the first is
  // called "sleep", because only then has `nohup` done its part and protected it.
  std::istringstream protected_ones(screen.read_until("."));
  screen.read_until("end:");
  // The plain background job and the one in front. The latter ignores the hang-up, so it has to be
  // ended in another way, unlike the protected two.
  const Watched others(screen.read_until("."));
  screen.close();
  EXPECT_EQ(screen.wait().error().kind, ErrorKind::cancelled);
  EXPECT_TRUE(others.all_end());
  EXPECT_EQ(others.count(), 2u);
  size_t count = 0;
  // A signal that can be sent shows that the process outlived the terminal; this one also cleans
  // up.
  for (pid_t id; protected_ones >> id; ++count) EXPECT_EQ(kill(id, SIGKILL), 0);
  EXPECT_EQ(count, 2u);
}

// Runs as a user who may not signal what the command becomes.
TEST(ChildProcess, DISABLED_Stranger) {
  const CancelToken cancel;
  const auto on_output = [&](std::string_view id) {
    // The test that runs this one finds the id by this word and ends the process, which this user
    // can't.
    fmt::print("stranger: {}", id);
    cancel.cancel();
  };
  // The shell in between belongs to this user and can be killed; the sleep under it has become
  // root's and can't. The wait therefore reports busy instead of cancelled.
  ChildProcess child = *ChildProcess::start(
      shell("\"$AS_ROOT\" --reuid=0 sh -c 'echo $$; exec sleep 1000' & wait"), {.on_output = on_output});
  EXPECT_EQ(child.wait(cancel).error().kind, ErrorKind::busy);
}

TEST(ChildProcess, TellsWhatItCouldNotEnd) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can make a program that runs as another user";
  const TemporaryFolder folder;
  // The mode has the set-user-ID bit, and the copy belongs to root, so whoever runs it starts as
  // root. That is how the helper, itself without rights, gets a child that it may not signal.
  write_file(folder / "as-root", read_file("/usr/bin/setpriv").value(), 04755).value();
  write_file(folder / "test", read_file("/proc/self/exe").value(), 0755).value();
  Environment environment = current_environment();
  environment["AS_ROOT"] = folder / "as-root";
  const auto helper =
      run_process({.program = "setpriv",
                   .arguments = {"--reuid=65534", "--clear-groups", folder / "test",
                                 "--gtest_also_run_disabled_tests", "--gtest_filter=*DISABLED_Stranger"},
                   .environment = environment},
                  {}, no_cancel)
          .value();
  EXPECT_EQ(helper.exit_code, 0) << helper.output;
  const size_t id = helper.output.find("stranger: ");
  ASSERT_NE(id, std::string::npos) << helper.output;
  // The 10 is the length of "stranger: ". That the signal can be sent proves that the process was
  // indeed left running.
  EXPECT_EQ(kill(std::stoi(helper.output.substr(id + 10)), SIGKILL), 0);
}

// Of a program that is killed, one child has time to end, and both have left something in sessions of their
// own. A terminal has left something that is to stay.
TEST(ChildProcess, DISABLED_Helper) {
  const auto print = [](std::string_view line) {
    // Written in one piece, since two threads print here. The helper's own id goes first, so that
    // the test can kill it; with the sleep and the shell each line has three ids.
    const std::string whole = fmt::format("\nids: {} {}", getpid(), line);
    EXPECT_GT(write(STDOUT_FILENO, whole.data(), whole.size()), 0);
  };
  constexpr auto script = "setsid sleep 1000 & echo $! $$; trap 'echo asked > \"$FILE\"; exit' TERM; ";
  // Has no grace, unlike the next one, which is to get SIGTERM and the time to run its trap.
  ChildProcess hasty =
      *ChildProcess::start(shell(std::string(script) + "sleep 1000 & wait"), {.on_output = print});
  ChildProcess patient = *ChildProcess::start(shell(std::string(script) + "sleep 1000 & wait"),
                                              {.on_output = print, .grace = 30s});
  ChildProcess terminal = *ChildProcess::start(
      shell("nohup sleep 1000 > /dev/null & until [ $(cat /proc/$!/comm) = sleep ]; do :; done; "
            "echo stays: $!; sleep 1000"),
      {.on_output =
           [](std::string_view line) { EXPECT_GT(write(STDOUT_FILENO, line.data(), line.size()), 0); },
       .terminal = TerminalSize{},
       .grace = 1s});
  TaskGroup tasks;
  (void)tasks.start("wait", [&] { EXPECT_TRUE(hasty.wait(no_cancel)); });
  (void)tasks.start("wait", [&] { EXPECT_TRUE(terminal.wait(no_cancel)); });
  EXPECT_TRUE(patient.wait(no_cancel));
}

TEST(ChildProcess, DiesWithAParentThatIsKilled) {
  const TemporaryFolder folder;
  Environment environment = current_environment();
  environment["FILE"] = folder / "asked";
  const ProcessCommand helper{
      .program = "/proc/self/exe",
      .arguments = {"--gtest_also_run_disabled_tests", "--gtest_filter=ChildProcess.DISABLED_Helper"},
      .environment = environment};
  std::string output;
  std::optional<Watched> watched;
  pid_t staying = 0;
  const auto on_output = [&](std::string_view bytes) {
    output += bytes;
    // The number is complete only when the end of its line is there, which in a terminal begins
    // with a carriage return. The 7 skips "stays: ".
    if (const size_t at = output.find("stays: ");
        at != std::string::npos && output.find('\r', at) != std::string::npos)
      staying = std::stoi(output.substr(at + 7));
    std::string ids;
    size_t lines = 0;
    for (size_t at = 0; (at = output.find("\nids: ", at)) != std::string::npos; ++lines) {
      // Steps over the line break, so that the next search finds the next line; from there 4 skips
      // "ids:". Thus "ids: 10 12 11" adds " 10 12 11". A line without its end makes the whole
      // attempt wait for more output.
      const size_t end = output.find('\n', ++at);
      if (end == std::string::npos) return;
      ids += output.substr(at + 4, end - at - 4);
    }
    // Both lines and the id of the one that stays must be there, and it happens once. Watching
    // comes before the kill, as the ids may be gone right after it.
    if (lines < 2 || staying == 0 || watched) return;
    watched.emplace(ids);
    kill(std::stoi(ids), SIGKILL);
  };
  // With `kept` this wait doesn't itself end what the helper leaves behind, which would hide
  // whether that ends by its own means.
  ChildProcess child =
      *ChildProcess::start(helper, {.on_output = on_output, .left_running = LeftRunning::kept});
  EXPECT_EQ(child.wait(no_cancel), 128 + SIGKILL);
  // Two lines of three ids; the helper is counted in both.
  EXPECT_EQ(watched->count(), 6u);
  EXPECT_TRUE(watched->all_end());
  // The patient shell was asked with SIGTERM and had time to write this, although the parent that
  // started it was already dead.
  EXPECT_EQ(read_file(folder / "asked"), "asked\n");
  EXPECT_EQ(kill(staying, SIGKILL), 0);
}

}  // namespace
}  // namespace corvid
