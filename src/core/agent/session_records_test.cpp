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

TEST(SessionRecords, AChoiceOfToolsIsReadAsItWasMeant) {
  const std::pair<const char*, std::optional<std::vector<std::string>>> cases[] = {
      {R"({"version":1,"tools":["read",5,"bash"]})", {{"read", "bash"}}},
      {R"({"version":1,"tools":["__corvid_no_tools__"]})", {{}}},
      {R"({"version":1,"cleared":true,"tools":["read"]})", {}},
      {R"({"version":2,"tools":["read"]})", {{"ls"}}},
      {R"({"version":1})", {{"ls"}}},
  };
  for (const auto& [data, expected] : cases) {
    const TemporaryFolder folder;
    const std::string file = create_session_file(folder.path(), {.cwd = "/w", .id = "chosen"}).value();
    for (const char* choice : {R"({"version":1,"tools":["ls"]})", data})
      ASSERT_TRUE(append_session_entry(
          file, "custom", {{"customType", "corvid:tool-selection"}, {"data", parse_json(choice).value()}}));
    const auto session = open_durable_session_store(folder.path(), "chosen");
    ASSERT_TRUE(session);
    EXPECT_EQ(read_tool_selection(**session), expected) << data;
  }
}

TEST(SessionRecords, TheEngineGetsAWholeListOfToolsOrAnEarlierOne) {
  const TemporaryFolder folder;
  const std::string file = create_session_file(folder.path(), {.cwd = "/w", .id = "chosen"}).value();
  const auto choose = [&](const Json& tools) {
    ASSERT_TRUE(append_session_entry(
        file, "custom",
        {{"customType", "corvid:tool-selection"}, {"data", {{"version", 1}, {"tools", tools}}}}));
  };
  choose({"read", "ls"});
  choose({"bash", 5});
  EXPECT_EQ(SessionRecords().of(file).tools, (std::vector<std::string>{"read", "ls"}));
}

}  // namespace
}  // namespace corvid
