/*
 * Drives SessionIndex against real session files in a temporary folder: what a listing reads from
 * them, how the records and the version follow changes, and what remains when the directory can't
 * be read. The last two tests let a refresh overlap with another refresh or with deletions. The
 * fixture gives each test its own folder and index.
 */
#include "core/sessions/index.h"

#include <gmock/gmock.h>

#include "base/task.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

class SessionIndexTest : public testing::Test {
 protected:
  std::string add(std::string id, std::string_view lines, std::optional<std::string> parent = {}) {
    const auto path = create_session_file(
        paths.sessions_dir, {.cwd = folder / "work", .parent_session = parent, .id = id, .lines = lines});
    EXPECT_TRUE(path);
    return path.value_or("");
  }
  std::vector<SessionInfo> list(Detail detail) { return index.refresh(detail).value(); }

  // The order matters: `paths` is made from the folder, and the index keeps a reference to
  // `paths`.
  const TemporaryFolder folder;
  const AgentPaths paths = resolve_agent_paths(folder / "agent", {}).value();
  SessionIndex index{paths};
};

// One entry with its line end, so that repeating it gives as many messages. The image between the
// texts checks that only texts are joined, to "a b".
const std::string question = R"({"type":"message","id":"1","message":{"role":"user","content":[)"
                             R"({"type":"text","text":"a"},{"type":"image"},{"type":"text","text":"b"}]}})"
                             "\n";

TEST_F(SessionIndexTest, KnowsWhatFilesHold) {
  const std::string parent = add("parent", question + R"({"type":"session_info","id":"2","name":"Plan"})"
                                                      "\n");
  // The later status entry must win over "running" in the first.
  add("child",
      R"({"type":"custom","customType":"corvid:subagent","data":{"parentSessionId":"parent","profile":"p",)"
      R"("description":"d","status":"running"}})"
      "\n"
      R"({"type":"custom","customType":"corvid:subagent-status","data":{"status":"done"}})"
      "\n");
  add("fork", "", parent);
  // Neither file may show up as a session: the count below stays 3.
  ASSERT_TRUE(write_file(paths.sessions_dir + "/x/other.jsonl", "{}\n"));
  ASSERT_TRUE(write_file(paths.sessions_dir + "/x/other.txt", "{}\n"));

  std::map<std::string, SessionInfo> by_id;
  for (const SessionInfo& info : list(Detail::full)) by_id[info.id] = info;
  ASSERT_EQ(by_id.size(), 3);
  EXPECT_EQ(by_id["parent"].name, "Plan");
  EXPECT_EQ(by_id["parent"].first_message, "a b");
  EXPECT_EQ(by_id["parent"].message_count, 1);
  EXPECT_EQ(
      write_json(to_json(by_id["child"].relation)),
      R"({"kind":"subagent","parent_session_id":"parent","profile":"p","description":"d","status":"done"})");
  EXPECT_EQ(write_json(to_json(by_id["fork"].relation)), R"({"kind":"fork","origin_session_id":"parent"})");
  EXPECT_EQ(by_id["fork"].first_message, "(no messages)");
}

TEST_F(SessionIndexTest, FollowsChanges) {
  const std::string path = add("one", question);
  EXPECT_EQ(list(Detail::quick)[0].details_pending, true);
  EXPECT_EQ(list(Detail::full)[0].message_count, 1);
  const uint64_t version = index.version();
  // Nothing changed on disk, so this listing must not raise the version.
  list(Detail::full);
  EXPECT_EQ(index.version(), version);

  // The whole line counts and the torn one doesn't. The quick listing still says 1, as it keeps
  // the known record; the full one says 2.
  ASSERT_TRUE(append_session_lines(path, question + "{\"torn"));
  EXPECT_EQ(list(Detail::quick)[0].message_count, 1);
  EXPECT_EQ(list(Detail::full)[0].message_count, 2);
  ASSERT_TRUE(append_session_lines(path, question));
  EXPECT_EQ(list(Detail::full)[0].message_count, 3);
  // Two full listings found changes; the quick one between them found none.
  EXPECT_EQ(index.version(), version + 2);

  SessionIndex restarted{paths};
  EXPECT_EQ(restarted.refresh(Detail::quick).value().size(), 1);
  ASSERT_TRUE(remove_file(path));
  index.remove(path);
  EXPECT_TRUE(list(Detail::quick).empty());
}

TEST_F(SessionIndexTest, KeepsItsRecordsWhenTheDirectoryCantBeRead) {
  add("one", question);
  list(Detail::full);
  // A plain file in the directory's place makes the listing fail with something other than "not
  // found", which would count as no sessions.
  ASSERT_TRUE(rename_file(paths.sessions_dir, folder / "away"));
  ASSERT_TRUE(write_file(paths.sessions_dir, "no folder"));
  EXPECT_FALSE(index.refresh(Detail::full));
  ASSERT_TRUE(remove_file(paths.sessions_dir));
  ASSERT_TRUE(rename_file(folder / "away", paths.sessions_dir));
  const uint64_t version = index.version();
  EXPECT_EQ(list(Detail::full).size(), 1);
  // Had the failed refresh dropped the record, reading it again would have raised the version.
  EXPECT_EQ(index.version(), version);
}

TEST_F(SessionIndexTest, AQuickRefreshMeanwhileTakesNothingFromAFullOne) {
  // Large files make the full reading last long enough for the quick refresh to get in between. As
  // that is a matter of chance, it is tried five times.
  std::string lines;
  while (lines.size() < 200'000) lines += question;
  for (int i = 0; i < 5; i++) {
    add(std::to_string(i), lines);
    TaskGroup tasks;
    (void)tasks.start("quick refresh", [&] { list(Detail::quick); });
    // If a header-only record from the quick refresh stayed, the first message would be missing
    // here.
    for (const SessionInfo& session : list(Detail::full)) ASSERT_EQ(session.first_message, "a b") << i;
  }
}

TEST_F(SessionIndexTest, WhatIsDeletedDuringARefreshStaysAway) {
  std::vector<std::string> files;
  for (int i = 0; i < 200; i++) files.push_back(add(std::to_string(i), question));
  // Leaves all 200 records with pending details, so the full refresh has to read each file while
  // they are being deleted.
  list(Detail::quick);
  TaskGroup tasks;
  (void)tasks.start("refresh", [&] { list(Detail::full); });
  for (const std::string& file : files) {
    ASSERT_TRUE(remove_file(file));
    index.remove(file);
  }
  tasks.wait();
  // A session that had come back would now change the list by going.
  const uint64_t version = index.version();
  EXPECT_TRUE(list(Detail::quick).empty());
  // Dropping the removal marks alone doesn't raise the version.
  EXPECT_EQ(index.version(), version);
}

}  // namespace
}  // namespace corvid
