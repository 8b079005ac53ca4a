#include "core/agent/session_records.h"

#include <gmock/gmock.h>

#include "harness/session/durable_store.h"
#include "harness/session/file.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

TEST(SessionRecords, TheChoiceOfToolsOutlivesTheAgent) {
  using Tools = std::optional<std::vector<std::string>>;
  const TemporaryFolder folder;
  ASSERT_TRUE(create_session_file(folder.path(), {.cwd = "/w", .id = "chosen"}));
  for (const Tools& choice : {Tools{{"read"}}, Tools{{"read", "edit"}}, Tools{}}) {
    {
      const auto session = open_durable_session_store(folder.path(), "chosen");
      ASSERT_TRUE(session);
      ASSERT_TRUE(record_tool_selection(**session, choice));
      EXPECT_EQ(read_tool_selection(**session), choice);
    }
    const auto session = open_durable_session_store(folder.path(), "chosen");
    ASSERT_TRUE(session);
    EXPECT_EQ(read_tool_selection(**session), choice);
  }
}

}  // namespace
}  // namespace corvid
