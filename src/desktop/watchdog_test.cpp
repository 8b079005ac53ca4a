/*
 * Runs the watchdog on a fake host that is also its clock, so that minutes pass at once, and
 * checks when it reopens the main window and what it notes in desktop.log. The canned answer gives
 * the age of the page's last heartbeat: 8000 ms still counts as alive, 8001 as silent.
 */
#include "desktop/watchdog.h"

#include <gmock/gmock.h>

#include "desktop/desktop_fixture.h"
#include "os/temporary_folder.h"

namespace corvid::desktop {
namespace {

using namespace std::chrono_literals;

TEST(Watchdog, ReplacesASilentWindowInFrontOfSomebody) {
  const TemporaryFolder folder;
  FakeHost host;
  FakeQuestions questions;
  int rebuilt = 0;
  const auto open = [&] { (void)host.open_window({.label = "main"}); };
  Watchdog watchdog(
      {.host = host, .clock = host, .questions = questions, .data_directory = folder.path(), .reopen = [&] {
         ++rebuilt;
         open();
       }});
  watchdog.start();
  open();

  questions.answer = R"({"ageMs":8000})";
  host.pass(10min);
  EXPECT_EQ(rebuilt, 0);
  EXPECT_FALSE(exists(folder / "desktop.log"));

  host.in_front = false;  // or its page asks something
  questions.answer = R"({"ageMs":8001})";
  host.pass(10min);
  EXPECT_EQ(rebuilt, 0);

  host.in_front = true;
  // Ten silent minutes out of sight have counted for nothing: the first rebuild comes between 21
  // and 26 seconds after the window is in front again.
  host.pass(21s);
  EXPECT_EQ(rebuilt, 0);
  host.pass(5s);
  EXPECT_EQ(rebuilt, 1);
  questions.answer = R"({"ageMs":null})";
  host.pass(50s);
  EXPECT_EQ(rebuilt, 3);
  host.pass(105s);  // new windows don't seem to help
  EXPECT_EQ(rebuilt, 3);
  host.pass(20s);
  EXPECT_EQ(rebuilt, 4);

  questions.answer = R"({"ageMs":12})";
  host.pass(10min);
  EXPECT_EQ(rebuilt, 4);
  EXPECT_EQ(read_file(folder / "desktop.log"),
            "渲染器无响应：8001ms 未收到心跳，重建主窗口（连续第 1 次）\n"
            "渲染器无响应：从未收到心跳，重建主窗口（连续第 2 次）\n"
            "渲染器无响应：从未收到心跳，重建主窗口（连续第 3 次）\n"
            "渲染器无响应：从未收到心跳，重建主窗口（连续第 4 次）\n"
            "渲染器心跳恢复（age=12ms），看门狗计数清零\n");
}

}  // namespace
}  // namespace corvid::desktop
