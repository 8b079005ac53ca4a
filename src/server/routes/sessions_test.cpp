#include <filesystem>

#include "base/text.h"
#include "core/agent/live_sessions.h"
#include "core/subagents/runtime.h"
#include "os/file_claim.h"
#include "server/routes/routes_fixture.h"

namespace corvid::server {
namespace {

using testing::HasSubstr;

class SessionsRoutesTest : public RoutesTest {
 protected:
  SessionsRoutesTest() {
    state.sessions = std::make_unique<LiveSessions>(state.paths, state.workspace_roots, EngineWorkers());
    state.subagents = std::make_unique<Subagents>(*state.sessions);
  }

  Json ask_json(std::string method, std::string path, std::string body = "", std::string query = "") const {
    const std::string answer = ask(std::move(method), std::move(path), std::move(body), std::move(query));
    EXPECT_TRUE(answer.starts_with("200 ")) << answer;
    return parse_json(answer.substr(4)).value_or(Json());
  }
  std::string add(std::string id, std::string_view lines, std::string_view cwd = "work") const {
    return create_session_file(state.paths.sessions_dir, {.cwd = folder / cwd, .id = id, .lines = lines})
        .value_or("");
  }
};

TEST_F(SessionsRoutesTest, ListingOpensTheFoldersOfSessions) {
  ASSERT_TRUE(create_folders(folder / "work"));
  EXPECT_THAT(ask("GET", "sessions"), testing::StartsWith(R"(200 {"sessions":[],"sessionListVersion":0,)"));
  add("one", R"({"type":"message","id":"1","message":{"role":"user","content":"hello"}})"
             "\n");
  const Json answer = ask_json("GET", "sessions", "", "details=1");
  const Json& session = answer.at("sessions").at(0);
  EXPECT_EQ(session.at("firstMessage"), "hello");
  EXPECT_EQ(string_member(session, "projectRoot"), folder / "work");
  EXPECT_EQ(string_member(session, "projectKey"), folder / "work");
  EXPECT_EQ(allowed_roots_snapshot(state.workspace_roots), std::vector{folder / "work"});
}

TEST_F(SessionsRoutesTest, ACopyOfAFileStandsForItsSessionOnceThatIsDeleted) {
  const std::string file = add("one", "");
  const std::string copy = parent_path(file) + "/one (copy).jsonl";
  write_file(copy, read_file(file).value()).value();
  for (const std::string& next : {file, copy}) {
    EXPECT_EQ(ask_json("GET", "sessions").at("sessions").as_array().size(), 1);
    EXPECT_EQ(string_member(ask_json("GET", "sessions/one"), "filePath"), next);
    EXPECT_EQ(ask("DELETE", "sessions/one"), R"(200 {"ok":true,"deleted":1})");
  }
  EXPECT_EQ(ask_json("GET", "sessions").at("sessions").as_array().size(), 0);
}

TEST_F(SessionsRoutesTest, ListingKnowsWhichSubagentsHaveDied) {
  const std::pair<const char*, const char*> cases[] = {
      {"running", "interrupted"}, {"completed", "completed"}, {"paused", "paused"}};
  for (const auto& [stored, shown] : cases) {
    const std::string file = add(
        stored,
        fmt::format(R"({{"type":"custom","customType":"corvid:subagent","id":"1","data":{{"status":"{}"}}}})"
                    "\n",
                    stored));
    const Json sessions = ask_json("GET", "sessions", "", "details=1").at("sessions");
    EXPECT_EQ(sessions.at(0).at("relation").at("status"), Json(shown));
    EXPECT_EQ(ask("GET", "subagents/" + std::string(stored)),
              fmt::format(R"(200 {{"run":{{"sessionId":"{}","parentSessionId":"","profile":"",)"
                          R"("description":"","status":"{}"}}}})",
                          stored, shown));
    if (std::string_view(stored) == "running") {
      {
        const auto elsewhere = FileClaim::take(file, std::chrono::milliseconds(0), CancelToken::none());
        EXPECT_EQ(ask_json("GET", "sessions").at("sessions").at(0).at("relation").at("status"), "running");
      }
      // A quick list keeps what it knew of the file.
      append_session_entry(file, "custom",
                           {{"customType", "corvid:subagent-status"}, {"data", {{"status", "failed"}}}})
          .value();
      std::filesystem::last_write_time(
          file, std::filesystem::file_time_type::clock::now() + std::chrono::seconds(1));
      EXPECT_EQ(ask_json("GET", "sessions").at("sessions").at(0).at("relation").at("status"), "failed");
    }
    remove_file(file).value();
  }
}

TEST_F(SessionsRoutesTest, TellOfNewAndDeletedSessionsBeforeAnyoneListsThem) {
  const auto version = [&] { return ask_json("GET", "agent/running").at("sessionListVersion").as_int64(); };
  const auto at_first = version();
  const std::string file = add("one", "");
  const auto with_one = version();
  EXPECT_GT(with_one, at_first);
  EXPECT_EQ(version(), with_one);
  remove_file(file).value();
  EXPECT_GT(version(), with_one);
}

TEST_F(SessionsRoutesTest, DeferOnlyThoughtsThatTheyCut) {
  const std::pair<std::string, bool> cases[] = {
      {"  ", false}, {std::string(240, 'x'), false}, {std::string(241, 'x'), true}};
  for (const auto& [thought, deferred] : cases) {
    constexpr const char* entry = R"({{"type":"message","id":"1","message":{{"role":"assistant","content":[)"
                                  R"({{"type":"thinking","thinking":"{}"}}]}}}})";
    const std::string file = add("one", fmt::format(entry, thought) + "\n");
    const Json answer = ask_json("GET", "sessions/one/context", "", "deferThinking=1");
    const Json& shown = answer.at("context").at("messages").at(0).at("content").at(0);
    EXPECT_EQ(shown.at("deferred"), deferred) << thought;
    ASSERT_TRUE(remove_file(file));
  }
}

TEST_F(SessionsRoutesTest, AnswerWhatIsStored) {
  add("one", R"({"type":"message","id":"1","parentId":null,"message":{"role":"user","content":"hello"}})"
             "\n"
             R"({"type":"message","id":"2","parentId":"1","message":{"role":"assistant","content":[)"
             R"({"type":"thinking","thinking":"hm, well"},{"type":"text","text":"a long answer"}]}})"
             "\n"
             R"({"type":"message","id":"3","parentId":"2","message":{"role":"toolResult","content":[)"
             R"({"type":"image","source":{"type":"base64","media_type":"image/png","data":"aGk="}},)"
             R"({"type":"image","mimeType":"text/html","data":"aGk="},)"
             R"({"type":"image","mimeType":"image/webp","data":"aGk="}]}})"
             "\n");
  const Json detail = ask_json("GET", "sessions/one", "", "deferMedia=1&tree=summary");
  EXPECT_EQ(detail.at("leafId"), "3");
  EXPECT_EQ(detail.at("tree").at(0).at("children").at(0).at("entry").at("id"), "3");
  EXPECT_EQ(detail.at("treeFormat"), "summary");
  EXPECT_EQ(detail.at("stats").at("totalMessages"), 3);
  const std::string image = "/api/sessions/one/entries/3/tool-result-image?blockIndex=";
  const Json& shown = detail.at("context").at("messages").at(2).at("content");
  EXPECT_EQ(string_member(shown.at(0).at("source"), "url"), image + "0");
  EXPECT_EQ(string_member(shown.at(2).at("source"), "url"), image + "2");
  EXPECT_EQ(find_member(shown.at(2), "data"), nullptr);

  const Json context = ask_json("GET", "sessions/one/context", "", "tail=1");
  EXPECT_EQ(write_json(context.at("context").at("entryIds")), R"(["2","3"])");
  const Json entries = ask_json("GET", "sessions/one/entries", "", "after=1&limit=1&previewChars=6");
  EXPECT_EQ(write_json(entries.at("entries").at(0).at("message").at("content").at(1)),
            R"({"type":"text","text":"a long","truncated":true,"fullLength":13})");
  EXPECT_EQ(entries.at("hasMore"), true);
  EXPECT_EQ(ask("GET", "sessions/one/entries/2/thinking"), R"(200 {"thinking":"hm, well"})");
  EXPECT_EQ(ask("GET", "sessions/one/entries/3/tool-result-image"), "200 hi");
  http::Request page{.method = "GET", .path = image.substr(0, image.find('?')), .query = "blockIndex=1"};
  EXPECT_EQ(app.handle(page).headers.get("Content-Type"), "application/octet-stream");
  EXPECT_EQ(ask("GET", "sessions/one/state"), R"(200 {"running":false,"backend":"rpc"})");
  EXPECT_EQ(ask("GET", "sessions/none"), R"(404 {"error":"Session not found"})");
  EXPECT_EQ(ask("GET", "sessions/" + percent_encode(folder / "file")),
            R"(404 {"error":"Session not found"})");
  EXPECT_EQ(ask_json("GET", "sessions/search", "", "q=long").at("results").at(0).at("before"), "a");
}

TEST_F(SessionsRoutesTest, ChangeWhatIsStored) {
  const std::string said = R"({"type":"message","id":"1","message":{"role":"user","content":"hi"}})"
                           "\n";
  add("one", said);
  EXPECT_EQ(ask("PATCH", "sessions/one", R"({"name":" Plan "})"), R"(200 {"ok":true})");
  const Json fork = ask_json("POST", "sessions/one/fork", R"({"entryId":"1"})");
  EXPECT_EQ(write_json(fork.at("session").at("relation")), R"({"kind":"fork","originSessionId":"one"})");
  EXPECT_THAT(std::string(fork.at("session").at("name").as_string()), testing::StartsWith("Plan · "));

  const std::string elsewhere = fmt::format(R"({{"sessionId":"one","cwd":"{}"}})", folder / "agent");
  EXPECT_EQ(string_member(ask_json("POST", "sessions/fork", elsewhere).at("session"), "cwd"),
            folder / "agent");
  ASSERT_TRUE(create_folders(folder / "work"));
  EXPECT_THAT(ask("POST", "sessions/fork", elsewhere), HasSubstr(R"("code":"cwd-exists")"));

  // What was made from a session goes with it.
  add("two", said);
  EXPECT_EQ(ask("POST", "sessions/two/auto-name"), R"(200 {"title":"hi","usage":null})");
  EXPECT_EQ(ask("DELETE", "sessions/one"), R"(200 {"ok":true,"deleted":3})");
  EXPECT_EQ(ask("POST", "sessions/delete", R"({"ids":["one","two","two"]})"),
            R"(200 {"deleted":["two"],"missing":["one","two"]})");
  EXPECT_TRUE(ask_json("GET", "sessions").at("sessions").as_array().empty());
}

TEST_F(SessionsRoutesTest, FoldersCanBePicked) {
  const std::string root = folder.path();
  for (const char* name : {"beta", "Zeta", ".hidden"}) ASSERT_TRUE(create_folders(folder / name));
  ASSERT_TRUE(write_file(folder / "file", ""));
  folder.link("beta", "link");
  folder.link("nowhere", "dangling");
  const auto names = [&](std::string query) {
    std::string names;
    const Json answer = ask_json("GET", "cwd/browse", "", "path=" + root + query);
    for (const Json& entry : answer.at("directories").as_array())
      names.append(entry.at("name").as_string()) += ' ';
    return names;
  };
  EXPECT_EQ(names(""), ".hidden Zeta beta link ");
  EXPECT_EQ(names("&showHidden=0"), "Zeta beta link ");

  const auto body = [&](std::string_view name) {
    return fmt::format(R"({{"path":"{}","name":"{}"}})", root, name);
  };
  EXPECT_EQ(ask("POST", "cwd/browse", body(" new ")),
            fmt::format(R"(200 {{"success":true,"path":"{}/new"}})", root));
  EXPECT_THAT(ask("POST", "cwd/browse", body("new")), HasSubstr("409 "));
  EXPECT_THAT(ask("POST", "cwd/browse", body("../x")), HasSubstr("400 "));
  EXPECT_THAT(ask("GET", "cwd/browse", "", "path=" + root + "/file"), HasSubstr("404 "));

  EXPECT_EQ(ask("POST", "cwd/validate", "{}"), R"(400 {"error":"Path is required"})");
  EXPECT_THAT(ask("POST", "cwd/validate", R"({"cwd":"/no/where"})"), HasSubstr("does not exist: /no/where"));
  EXPECT_FALSE(path_within_allowed_roots(state.workspace_roots, root));
  EXPECT_EQ(
      ask("POST", "cwd/validate", fmt::format(R"({{"cwd":"{}/"}})", root)),
      fmt::format(R"(200 {{"success":true,"cwd":"{0}","projectRoot":"{0}","projectKey":"{0}"}})", root));
  EXPECT_TRUE(path_within_allowed_roots(state.workspace_roots, root));
}

}  // namespace
}  // namespace corvid::server
