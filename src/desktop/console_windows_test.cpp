#include "desktop/console_windows.h"

#include <gmock/gmock.h>

#include "desktop/desktop_fixture.h"

namespace corvid::desktop {
namespace {

TEST(ConsoleWindows, OnlyPagesOfTheConsoleGetAWindow) {
  FakeHost host;
  ConsoleWindows consoles(host);
  ASSERT_TRUE(consoles.open_main("127.0.0.1:30151", {}, {}));
  const auto request = host.shown.at("main").on_new_window;

  const auto window = request("http://127.0.0.1:30151/session/1");
  ASSERT_TRUE(window);
  EXPECT_EQ(window->label, "corvid-window-0");
  EXPECT_THAT(window->page_script, testing::HasSubstr("client=corvid-window-0&"));
  EXPECT_EQ(window->on_new_window("http://127.0.0.1:30151/")->label, "corvid-window-1");

  const std::pair<std::string, bool> others[] = {
      {"https://example.org/?a=1&b=$(id)", true},
      {"http://localhost:30151/", true},
      {"http://127.0.0.1:30151@example.org/", true},
      {"mailto:somebody@example.org", true},
      {"about:blank", false},
      {"javascript:alert(1)", false},
      {"file:///etc/passwd", false},
      {"ftp://example.org/", false},
      {"", false},
  };
  for (const auto& [url, opens_outside] : others) {
    host.opened.clear();
    EXPECT_FALSE(request(url)) << url;
    EXPECT_EQ(host.opened, opens_outside ? std::vector{url} : std::vector<std::string>{});
  }
}

}  // namespace
}  // namespace corvid::desktop
