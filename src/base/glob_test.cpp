/*
 * Runs a table of globs, each with one text it must match and one it must not, and then a few
 * patterns that must fail to compile.
 */
#include "base/glob.h"

#include <gtest/gtest.h>

namespace corvid {
namespace {

TEST(Glob, MatchesWholeTexts) {
  struct Case {
    const char *pattern, *matched, *not_matched;
    GlobStyle style = GlobStyle::usual;
  };
  constexpr auto ignore_file = GlobStyle::ignore_file;
  // The texts that don't match are near misses. "a/" differs from "a/b/c" only in having nothing
  // after the slash, and "*{a,b}/" fails because a negated class excludes "/" in ignore files.
  const Case cases[] = {
      {"*.md", "docs/a.md", "a.mdx"},
      {"a?c", "aéc", "ac"},
      {"**/*.json", "a.json", "a.jso"},
      {"src/**/*.{c,h{,pp}}", "src/x/y/a.hpp", "src/a.cpp"},
      {"src/**/a", "src/a", "srca"},
      {"{**/*.json,**/*.ts}", "a.ts", "ats"},
      {"x/{a,**}/b", "x/b/b", "xb"},
      {"x{a,**/b}", "xa/b", "xb"},
      {"[!a-c]", "d", "b"},
      {"[]-]", "]", "a"},
      {"[a\\]", "\\", "]"},
      {"a.+(b)\\", "a.+(b)\\", "aa(b)\\"},
      {"a\nb*", "a\nb\nc", "a b"},
      {"*.md", "a.md", "docs/a.md", ignore_file},
      {"a/**", "a/b/c", "a/", ignore_file},
      {"v[[:digit:]_]", "v7", "v:", ignore_file},
      {"\\*{a,b}[^x]", "*{a,b}y", "*{a,b}/", ignore_file},
  };
  for (const auto& [pattern, matched, not_matched, style] : cases) {
    const auto glob = Glob::compile(pattern, style);
    ASSERT_TRUE(glob) << pattern;
    EXPECT_TRUE(glob->matches(matched)) << pattern;
    EXPECT_FALSE(glob->matches(not_matched)) << pattern;
  }
  // These are unclosed classes, an unclosed and an unopened group, a backward range and a byte
  // that isn't UTF-8.
  for (const char* pattern : {"[", "[a", "{a", "a}", "[b-a]", "\xFF"}) EXPECT_FALSE(Glob::compile(pattern));
}

}  // namespace
}  // namespace corvid
