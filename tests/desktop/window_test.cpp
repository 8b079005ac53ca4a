// The window program on a real desktop: what its parts decide is tested beside them.
#include <gmock/gmock.h>

#include "base/queue.h"
#include "base/task.h"
#include "base/text.h"
#include "desktop/window_program.h"
#include "http/client.h"
#include "http/server.h"
#include "os/file.h"

namespace corvid::test {
namespace {

using testing::HasSubstr;
using testing::Not;

// What a server prints that runs elsewhere: in the test.
constexpr const char* listening = "echo corvid: listening addr=127.0.0.1:$port; ";
constexpr const char* wait_for_end = "cat";

std::string get(const WindowProgram& program, const std::string& path) {
  auto answer =
      http::send({.url = fmt::format("http://127.0.0.1:{}{}", program.port(), path)}, CancelToken::none());
  return answer ? answer->read_all(SIZE_MAX).value_or("") : "";
}

TEST(DesktopWindow, ComesToTheFrontAndBackFromACrashAndEndsWithItsServer) {
  WindowProgram program;
  const auto console_lives = [&] { return get(program, "/api/desktop/alive").contains(R"("alive":true)"); };
  const auto in_front = [] { return x11("xdotool getactivewindow getwindowgeometry").contains("1280x840"); };
  ASSERT_TRUE(comes_true(console_lives));
  ASSERT_TRUE(comes_true(in_front));

  x11("xdotool getactivewindow windowminimize");
  ASSERT_TRUE(comes_true([&] { return !in_front(); }));
  EXPECT_EQ(program.start_again(), 0);
  EXPECT_TRUE(comes_true(in_front));

  program.kill_server();
  ASSERT_TRUE(comes_true([&] { return !console_lives(); }));
  ASSERT_TRUE(comes_true(console_lives));
  ASSERT_TRUE(comes_true(in_front));
  x11("wmctrl -c Corvid");
  EXPECT_EQ(program.end(0), 0);
}

TEST(DesktopWindow, SaysWhatIsWrongAndTriesAgain) {
  const WindowProgram program(
      {.server = "echo Out of luck; exit 3", .environment = {{"LANG", "zh_TW.UTF-8"}}});
  expect_to_read("exit code: 3");
  program.write_server("echo corvid: bind-failed kind=address-in-use addr=127.0.0.1:$port; cat");
  expect_to_read("Out of luck");
  expect_to_read("連接埠已被佔用");
  program.write_server("echo corvid: bind-failed kind=permission-denied addr=127.0.0.1:$port; cat");
  press("重試");
  expect_to_read("沒有權限使用該連接埠");
}

}  // namespace
}  // namespace corvid::test
