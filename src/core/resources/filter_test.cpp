#include "core/resources/filter.h"

#include <gtest/gtest.h>

namespace corvid {
namespace {

TEST(ResourceFilter, TurnsFilesOnAndOff) {
  struct Case {
    std::vector<std::string> entries;
    const char* path;
    bool enabled, enabled_unlisted;
  };
  const Case cases[] = {
      {{}, "/b/a.md", true, true},
      {{"x*"}, "/b/a.md", false, true},
      {{"{"}, "/b/a.md", false, true},
      {{"./skills/*"}, "/b/skills/x/SKILL.md", true, true},
      {{"!wip*"}, "/b/deep/wip-notes.md", false, false},
      {{"!wip*"}, "/b/wip/SKILL.md", false, false},
      {{"!a*", "+a1.md"}, "/b/a1.md", true, true},
      {{"+a1.md", "-a1.md"}, "/b/a1.md", false, false},
      {{"!*", "+skills/review"}, "/b/skills/review/SKILL.md", true, true},
      {{"-/else/a.md"}, "/else/a.md", false, false},
      {{"!A*"}, "/b/a.md", true, true},
      {{"-../tools/review"}, "/tools/review/SKILL.md", false, false},
      {{"!../tools/*"}, "/tools/review/SKILL.md", false, false},
  };
  for (const auto& [entries, path, enabled, enabled_unlisted] : cases) {
    const ResourceFilter filter(entries);
    EXPECT_EQ(filter.enables(path, "/a/.././b"), enabled) << path;
    EXPECT_EQ(filter.enables_unlisted(path, "/b"), enabled_unlisted) << path;
  }
}

}  // namespace
}  // namespace corvid
