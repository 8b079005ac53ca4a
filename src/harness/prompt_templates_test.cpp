/*
 * Checks the replacement of places in a template, with malformed and out-of-range places beside
 * the valid ones.
 */
#include "harness/prompt_templates.h"

#include <gtest/gtest.h>

namespace corvid {
namespace {

TEST(PromptTemplate, PutsArgumentsIntoTheirPlaces) {
  const std::vector<std::string> arguments{"a", "b", "c"};
  const std::pair<const char*, const char*> cases[] = {
      {"é $2 $02 $0 $4 $12 $1x", "é b b    ax"},
      {"$99999999999999999999.", "."},
      {"${@:2}|${@:0}|${@:5}|${@:2:1}|${@:2:0}|${@:3:10}", "b c|a b c||b||c"},
      {"${@:} ${@:2 ${@:2:} ${@:x} $", "${@:} ${@:2 ${@:2:} ${@:x} $"},
      {"$@, $ARGUMENTS", "a b c, a b c"},
  };
  for (const auto& [content, expected] : cases)
    EXPECT_EQ(expand_prompt_template(content, arguments), expected);
  EXPECT_EQ(expand_prompt_template("[$1${@:1}$@]", {}), "[]");
  // The first pass gives "$2 $@ b", in which the "$2" from the argument stays; the last pass then
  // puts all arguments in for "$@".
  EXPECT_EQ(expand_prompt_template("$1 $2", {"$2 $@", "b"}), "$2 $2 $@ b b");
}

}  // namespace
}  // namespace corvid
