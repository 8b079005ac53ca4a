#include "desktop/setup.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "desktop/desktop_fixture.h"
#include "desktop/settings.h"
#include "os/temporary_folder.h"

namespace corvid::desktop {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(DesktopApp, ShowsWhatIsWrongAndTriesAgain) {
  const TemporaryFolder folder;
  setenv("XDG_DATA_HOME", (folder / "data").c_str(), 1);
  setenv("XDG_CONFIG_HOME", (folder / "config").c_str(), 1);
  ASSERT_TRUE(write_file(folder / "data", "in the way"));
  ASSERT_TRUE(write_file(folder / "config/autostart/Corvid.desktop", "of an earlier version"));

  FakeHost host;
  DesktopApp app(host, host, {.program_folder = folder.path(), .language = Language::english});
  app.set_up();
  EXPECT_THAT(host.windows(), ElementsAre("splash"));
  EXPECT_THAT(host.last_script, HasSubstr("Cannot create the data directory " + *data_directory()));
  EXPECT_FALSE(app.handle_desktop_action("open-log"));

  ASSERT_TRUE(remove_file(folder / "data"));
  EXPECT_TRUE(app.handle_desktop_action("retry"));
  EXPECT_THAT(host.last_script, HasSubstr("Installation looks incomplete"));
  EXPECT_TRUE(read_desktop_config(*data_directory()).complete);
  EXPECT_FALSE(exists(folder / "config/autostart/Corvid.desktop"));

  EXPECT_TRUE(app.handle_desktop_action("open-log"));
  EXPECT_THAT(host.opened, ElementsAre(*data_directory() + "/corvid.log"));
  EXPECT_EQ(app.handle_desktop_action("Quit").error().message, "Unknown desktop action: Quit");
  EXPECT_FALSE(host.ended);
  EXPECT_TRUE(app.handle_desktop_action("quit"));
  EXPECT_TRUE(host.ended);
}

}  // namespace
}  // namespace corvid::desktop
