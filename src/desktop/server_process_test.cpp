#include "desktop/server_process.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "desktop/desktop_fixture.h"
#include "os/temporary_folder.h"

namespace corvid::desktop {
namespace {

using testing::EndsWith;
using testing::HasSubstr;

std::string describe(const std::optional<ServerEvent>& event) {
  if (!event) return "nothing";
  if (const auto* listening = std::get_if<Listening>(&*event)) return "listening " + listening->address;
  const auto& failure = std::get<BindFailed>(*event);
  return failure.address + " " + failure.reason;
}

TEST(ServerEvents, AreReadFromTheServersLines) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"corvid: listening addr=127.0.0.1:30151", "listening 127.0.0.1:30151"},
      {"corvid:  listening\tother addr=a addr=b=c ", "listening b=c"},
      {"corvid: listening", "nothing"},
      {"corvid: bind-failed kind=permission-denied addr=127.0.0.1:80", "127.0.0.1:80 permission-denied"},
      {"corvid: bind-failed", "? other"},
      {"corvid: assets source=embedded files=3", "nothing"},
      {"corvid: ", "nothing"},
      {"Corvid: listening addr=a", "nothing"},
  };
  for (const auto& [line, event] : cases) EXPECT_EQ(describe(parse_server_event_line(line)), event) << line;
}

TEST(ServerLog, ShowsItsLastLinesInPlainText) {
  const TemporaryFolder folder;
  const std::string log = folder / "corvid.log";
  const auto tail = [&](const std::string& content) {
    EXPECT_TRUE(write_file(log, content));
    return read_log_tail(log, Language::english, "Sorry");
  };
  EXPECT_EQ(read_log_tail(log, Language::english, "Sorry"), "Sorry");
  EXPECT_EQ(tail("\x1b[31m\x1b[0m\n"), "Sorry");
  EXPECT_EQ(tail("a\r\n\x1b[31mred\x1b[0m \xff\n"), "Sorry\n\n—— end of log ——\na\nred \uFFFD");

  std::string lines;
  for (int i = 0; i < 100'000; ++i) lines += fmt::format("{}\n", i);
  EXPECT_THAT(tail(lines), HasSubstr("——\n99980\n"));
  EXPECT_THAT(tail(std::string(2500, 'x') + "é"), EndsWith("——\n" + std::string(1999, 'x') + "é"));
}

class LauncherTest : public testing::Test {
 protected:
  /// Runs a script in the server's place, and answers what became of it.
  std::string run(const std::string& script) {
    const std::string program = folder / "corvid";
    EXPECT_TRUE(write_file(program, "#!/bin/sh\n" + script, 0755));
    ProcessLauncher launcher(host, {.executable = find_server_executable(folder.path(), Language::english),
                                    .port = 8080,
                                    .log_path = log,
                                    .language = Language::english});
    std::string heard;
    bool ended = false;
    std::unique_ptr<RunningServer> server;
    auto launched = launcher.launch({.on_event =
                                         [&](const ServerEvent& event) {
                                           heard += describe(event) + "\n";
                                           server->stop();
                                         },
                                     .on_end =
                                         [&](std::optional<int> code) {
                                           heard += code ? fmt::format("exit {}", *code) : "stopped";
                                           ended = true;
                                         }});
    if (!launched) return launched.error().details;
    server = *std::move(launched);
    while (!ended) host.wait_for_step();
    return heard;
  }

  const TemporaryFolder folder;
  const std::string log = folder / "corvid.log";
  FakeHost host;
};

TEST_F(LauncherTest, KeepsWhatTheServerSaysAndTellsItsEnd) {
  EXPECT_EQ(run(R"(echo "$@"; printf 'bad \377\n'; echo oops >&2; exit 3)"), "exit 3");
  const std::string text = *read_file(log);
  EXPECT_THAT(text, HasSubstr("--hostname 127.0.0.1 --port 8080 --exit-on-stdin-eof\nbad \uFFFD\n"));
  EXPECT_THAT(text, HasSubstr("oops\n"));
}

TEST_F(LauncherTest, AStoppedServerHasTimeToFinish) {
  EXPECT_EQ(run("trap 'echo finished; exit' TERM; echo 'corvid: listening addr=here'; while :; do sleep "
                "0.01; done"),
            "listening here\nstopped");
  EXPECT_THAT(*read_file(log), HasSubstr("\nfinished\n"));  // the shell may add a word about its child
}

TEST_F(LauncherTest, MovesALargeLogAside) {
  ASSERT_TRUE(write_file(log, ""));
  for (const uint64_t size : {5'242'880, 5'242'881}) {
    std::filesystem::resize_file(log, size);
    EXPECT_EQ(run("exit 0"), "exit 0");
    EXPECT_EQ(exists(log + ".1"), size > 5'242'880);
  }
  EXPECT_EQ(read_file(log), "");
}

TEST_F(LauncherTest, SaysWhatItCantStart) {
  EXPECT_EQ(find_server_executable(folder.path(), Language::english).error().message,
            "corvid executable not found. Tried:\n  - " + (folder / "corvid"));
  ASSERT_TRUE(write_file(folder / "corvid", "", 0644));
  ProcessLauncher launcher(host,
                           {.executable = folder / "corvid", .log_path = log, .language = Language::english});
  const auto launched = launcher.launch({});
  ASSERT_FALSE(launched);
  EXPECT_EQ(launched.error().page, ErrorPage::not_executable);
  EXPECT_EQ(launched.error().details, "Cannot start " + (folder / "corvid") + ": Permission denied");
}

}  // namespace
}  // namespace corvid::desktop
