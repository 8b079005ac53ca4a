/*
 * Checks the text edit behind the skill switch with a table of texts before and after, without
 * touching files.
 */
#include "core/resources/skill_switch.h"

#include <gtest/gtest.h>

namespace corvid {
namespace {

// Covered are a missing final newline, Windows line ends, the same key in the body, which stays, a
// byte order mark, and three texts without complete front matter, which come back untouched.
TEST(SkillSwitch, StandsInTheFrontMatterAlone) {
  const struct {
    const char* text;
    bool only_by_user;
    const char* changed;
  } cases[] = {
      {"---\nname: a\n---\nUse it.", true, "---\nname: a\ndisable-model-invocation: true\n---\nUse it.\n"},
      {"---\r\ndisable-model-invocation: false\r\nname: a\r\n---\r\n", true,
       "---\nname: a\ndisable-model-invocation: true\n---\n"},
      {"---\ndisable-model-invocation: true\n---\ndisable-model-invocation: explained\n", false,
       "---\n---\ndisable-model-invocation: explained\n"},
      {"\uFEFF---\nname: a\n---\n", true, "\uFEFF---\nname: a\ndisable-model-invocation: true\n---\n"},
      {"Plain text", true, "Plain text"},
      {"---\nnever ends", true, "---\nnever ends"},
      {"", true, ""},
  };
  for (const auto& [text, only_by_user, changed] : cases)
    EXPECT_EQ(set_only_by_user(text, only_by_user), changed);
}

}  // namespace
}  // namespace corvid
