#include "desktop/settings.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "desktop/texts.h"
#include "os/temporary_folder.h"

namespace corvid::desktop {
namespace {

TEST(DesktopSettings, ReadsThePortInAnyNotation) {
  struct Case {
    std::string text;
    int port;
    bool complete;
  };
  const Case cases[] = {
      {"port = 4000", 4000, true},
      {"schema = 'x'\nport = 0x0f_a0 # four thousand\n[other]\nport = 1", 4000, true},
      {"\uFEFFport = 4000", 4000, true},
      {"port = 0", 30151, true},
      {"port = 70000", 30151, false},
      {"port = -1", 30151, false},
      {"port = 1.5", 30151, false},
      {"port = '4000'", 30151, false},
      {"port = 1\nport = 2", 30151, false},
      {"[other]\nport = 4000", 30151, false},
      {"port = ", 30151, false},
      {"port = 4000 # \xff", 30151, false},
  };
  const TemporaryFolder folder;
  EXPECT_FALSE(read_desktop_config(folder.path()).complete);
  for (const Case& test : cases) {
    ASSERT_TRUE(write_file(folder / "desktop.toml", test.text));
    const DesktopSettings settings = read_desktop_config(folder.path());
    EXPECT_EQ(settings.port, test.port) << test.text;
    EXPECT_EQ(settings.complete, test.complete) << test.text;
  }
  ASSERT_TRUE(write_desktop_config(folder.path(), 4001));
  EXPECT_TRUE(read_desktop_config(folder.path()).complete);
  EXPECT_THAT(*read_file(folder / "desktop.toml"), testing::EndsWith("\nschema = 2\nport = 4001\n"));
}

TEST(Language, FollowsTheSystem) {
  const std::pair<const char*, Language> cases[] = {
      {"", Language::english},
      {"C", Language::english},
      {"C.UTF-8", Language::english},
      {"de_DE.UTF-8", Language::english},
      {"zh_CN.UTF-8", Language::simplified_chinese},
      {"zh", Language::simplified_chinese},
      {"zh_TW.UTF-8", Language::traditional_chinese},
      {"zh_HK:en", Language::traditional_chinese},
      {"zh-Hant", Language::traditional_chinese},
  };
  for (const auto& [value, language] : cases) {
    setenv("LANGUAGE", value, 1);
    setenv("LC_ALL", "", 1);
    setenv("LC_MESSAGES", "", 1);
    setenv("LANG", "", 1);
    EXPECT_EQ(language_from_tag(system_language_tag()), language) << value;
  }
}

}  // namespace
}  // namespace corvid::desktop
