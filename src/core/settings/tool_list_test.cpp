#include "core/settings/tool_list.h"

#include <gmock/gmock.h>

namespace corvid {
namespace {

using Names = std::vector<std::string>;

TEST(ToolList, TakesNamesAndChanges) {
  const std::pair<std::optional<Names>, Names> cases[] = {
      {std::nullopt, {"read", "bash", "edit", "write"}},
      {Names{}, {}},
      {Names{"-bash"}, {"read", "edit", "write"}},
      {Names{"+grep", "+read"}, {"read", "bash", "edit", "write", "grep"}},
      {Names{"grep", "+grep", "-read"}, {"grep"}},
      {Names{"read", "read", "-read"}, {"read"}},
      {Names{"+", ""}, {"+", ""}},
  };
  for (const auto& [entries, expected] : cases) EXPECT_EQ(resolve_tool_list(entries), expected);
}

}  // namespace
}  // namespace corvid
