#include <fstream>

#include "base/task.h"
#include "base/text.h"
#include "core/git/git_fixture.h"
#include "os/path.h"
#include "server/routes/routes_fixture.h"

namespace corvid::server {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

class GitRoutesTest : public RoutesTest {
 protected:
  GitRoutesTest() {
    run({"init", "-q", "-b", "main", top});
    run({"-C", top, "commit", "-q", "--allow-empty", "-m", "first"});
    add_allowed_root(state.workspace_roots, top);
  }
  void run(std::vector<std::string> arguments) const {
    arguments.insert(arguments.begin(), {"-c", "user.name=Ann", "-c", "user.email=ann@example.com"});
    const auto output = run_git(folder.path(), arguments, CancelToken::none());
    EXPECT_TRUE(output) << output.error().message;
  }
  std::string get(const std::string& path, const std::string& query) const {
    return ask("GET", path, "", query);
  }
  std::string add(const std::string& branch) const {
    return ask("POST", "worktrees", write_json({{"cwd", top}, {"branch", branch}}));
  }
  std::string remove(const std::string& path, bool force) const {
    return ask("DELETE", "worktrees", write_json({{"cwd", top}, {"path", path}, {"force", force}}));
  }

  const std::string top = folder / "repo";
  const std::string beside = top + "-worktrees";
};

TEST_F(GitRoutesTest, TellsWhatIsWrongWithARequest) {
  const std::string here = "cwd=" + top;
  const std::tuple<const char*, std::string, const char*> cases[] = {
      {"git/status", "cwd=+", R"(400 {"error":"cwd must be an absolute path"})"},
      {"git/status", "cwd=repo", R"(400 {"error":"cwd must be an absolute path"})"},
      {"git/status", "cwd=/etc", R"(403 {"error":"Access denied"})"},
      {"git/history", here + "/none", R"(404 {"error":"Directory not found"})"},
      {"git/diff", here, R"(400 {"error":"path must be an absolute path"})"},
      {"git/diff", here + "&path=a", R"(400 {"error":"cwd and path must be absolute paths"})"},
      {"git/diff", here + "&path=/etc/passwd", R"(403 {"error":"Access denied"})"},
      {"git/diff", here + "&path=" + top + "/..", R"(403 {"error":"Access denied"})"},
      {"git/untracked", here + "&path=" + top + "/a", R"(400 {"error":"path must be a directory"})"},
      {"git/repos", "cwd=" + top, R"(400 {"error":"root must be an absolute path"})"},
      {"git/commit-blob", here + "&path=a", R"(400 {"error":"rev is required"})"},
      {"git/commit-blob", here + "&rev=-x&path=a", R"(400 {"error":"rev must name a commit"})"},
      {"git/commit-blob", here + "&rev=head&path=a.txt", R"(400 {"error":"Not an image"})"},
      {"git/blob", here + "&path=" + top + "/a.png", R"(404 {"error":"Blob not found"})"},
      {"git/blob", here + "&path=" + top + "/a/b.png", R"(404 {"error":"File not found"})"},
      {"git/commit", here, R"(400 {"error":"sha is required"})"},
      {"git/commit", here + "&sha=main", R"(404 {"error":"Commit not found"})"},
      {"git/commit-diff", here + "&sha=abcd&path=a", R"(404 {"error":"Diff not found"})"},
      {"worktrees", "", R"(400 {"error":"cwd is required"})"},
  };
  for (const auto& [path, query, answer] : cases) EXPECT_EQ(get(path, query), answer) << path << '?' << query;
}

TEST_F(GitRoutesTest, SendsPicturesThatRunNothing) {
  ASSERT_TRUE(write_file(top + "/a.svg", "<svg/>"));
  http::Request request{
      .method = "GET", .path = "/api/git/blob", .query = "cwd=" + top + "&path=" + top + "/a.svg"};
  const http::Response response = app.handle(request);
  EXPECT_EQ(std::get<std::string>(response.body), "<svg/>");
  EXPECT_EQ(response.headers.get("Content-Type"), "image/svg+xml");
  EXPECT_THAT(std::string(response.headers.get("Content-Security-Policy")), HasSubstr("sandbox"));
  request.query += "&rev=";
  EXPECT_EQ(app.handle(request).status, 404) << "An empty version is none, a missing one the file as it is";
}

TEST_F(GitRoutesTest, FindsNamesThatAreNoTextByWhatIsShown) {
  ASSERT_TRUE(write_file(top + "/n\xFF", "two\n"));
  EXPECT_THAT(get("git/diff", "cwd=" + top + "&path=" + top + "/n\uFFFD"), HasSubstr("+two"));
}

TEST_F(GitRoutesTest, KeepsCheckoutsSideBySide) {
  EXPECT_EQ(add("main"), fmt::format(R"(409 {{"error":"Branch main is already checked out in {0}",)"
                                     R"("code":"branch_in_use","branch":"main","worktreePath":"{0}"}})",
                                     top));
  for (const char* name : {"--detach", "main~1", "a..b", "@{-1}"})
    EXPECT_THAT(add(name), StartsWith("400")) << name;
  EXPECT_FALSE(exists(beside));
  // A click too many.
  std::array<std::string, 4> answers;
  TaskGroup clicks;
  for (std::string& answer : answers) (void)clicks.start("click", [&] { answer = add(" feature/x "); });
  clicks.wait();
  std::ranges::sort(answers);
  const std::string path = beside + "/feature-x";
  EXPECT_EQ(answers[0], fmt::format(R"(200 {{"path":"{}","branch":"feature/x"}})", path));
  for (size_t i = 1; i < 4; i++) EXPECT_THAT(answers[i], HasSubstr("branch_in_use"));
  EXPECT_EQ(add("feature:x").substr(0, 3), "400");

  EXPECT_THAT(get("worktrees", "cwd=" + path),
              AllOf(HasSubstr(R"("projectRoot":")" + top), HasSubstr(R"("currentWorktreePath":")" + path)));
  ASSERT_TRUE(write_file(path + "/new", ""));
  EXPECT_THAT(remove(path, false), AllOf(StartsWith("409"), HasSubstr(R"("dirty":true)")));
  EXPECT_EQ(remove(top, true), R"(400 {"error":"Cannot remove the main worktree"})");
  EXPECT_EQ(remove("/etc", true), R"(400 {"error":"Not a worktree of this repository"})");
  EXPECT_EQ(remove(path, true), R"(200 {"success":true})");
  EXPECT_FALSE(exists(beside)) << "it was made for this one";
}

TEST_F(GitRoutesTest, MakesCheckoutsWhateverTheirNamesAndHooks) {
  const std::string hook = top + "/.git/hooks/post-checkout";
  ASSERT_TRUE(write_file(hook, "#!/bin/sh\nexit 1\n", 0755));
  EXPECT_THAT(add("ветка"), HasSubstr(beside + "/-----\""));
  EXPECT_THAT(add("метка"), HasSubstr(beside + "/------2\""));
  EXPECT_THAT(add("метка"), HasSubstr("branch_in_use"));

  // One that goes on and on holds up its own repository only.
  run({"init", "-q", "-b", "main", "other"});
  run({"-C", "other", "commit", "-q", "--allow-empty", "-m", "first"});
  add_allowed_root(state.workspace_roots, folder / "other");
  ASSERT_EQ(::mkfifo((folder / "pipe").c_str(), 0600), 0);
  ASSERT_TRUE(write_file(hook, "#!/bin/sh\ncat '" + (folder / "pipe") + "'\n", 0755));
  std::string answer;
  TaskGroup slow;
  ASSERT_TRUE(slow.start("slow", [&] { answer = add("slow"); }));
  std::ofstream pipe(folder / "pipe");  // waits for the hook
  const Json other{{"cwd", folder / "other"}, {"branch", "x"}};
  EXPECT_THAT(ask("POST", "worktrees", write_json(other)), StartsWith("200"));
  pipe.close();
  slow.wait();
  EXPECT_THAT(answer, StartsWith("200"));
}

TEST_F(GitRoutesTest, RemovesWhatAKilledChangeHasLeft) {
  ASSERT_THAT(add("side"), StartsWith("200"));
  ASSERT_TRUE(write_file(top + "/.git/worktrees/side/locked", "initializing"));
  EXPECT_THAT(remove(beside + "/side", false), StartsWith("409")) << "so that pages ask";
  EXPECT_THAT(remove(beside + "/side", true), StartsWith("200"));
  ASSERT_THAT(add("side"), StartsWith("200"));
  ASSERT_TRUE(remove_file(beside + "/side/.git"));
  ASSERT_TRUE(write_file(beside + "/side/rest", ""));
  EXPECT_THAT(remove(beside + "/side", false), StartsWith("409")) << "its removal was killed";
  EXPECT_THAT(remove(beside + "/side", true), StartsWith("200"));
  EXPECT_FALSE(exists(beside));
  ASSERT_THAT(add("other"), StartsWith("200"));
  ASSERT_TRUE(write_file(top + "/.git/worktrees/other/locked", "on a disk that isn't here"));
  EXPECT_THAT(remove(beside + "/other", true), StartsWith("400"));
}

TEST_F(GitRoutesTest, OpensNoFolderThatAForgedRepositoryNames) {
  const auto opens = [&](const std::string& path) {
    return path_within_allowed_roots(state.workspace_roots, path);
  };
  // A worktree's record that names what stands beside somebody's project.
  run({"init", "-q", "theirs"});
  const std::string home = folder / "theirs-worktrees/home", record = top + "/.git/worktrees/x";
  ASSERT_TRUE(write_file(home + "/secret", ""));
  ASSERT_TRUE(write_file(record + "/gitdir", home + "/.git\n"));
  ASSERT_TRUE(write_file(record + "/HEAD", "ref: refs/heads/x\n"));
  ASSERT_TRUE(write_file(record + "/commondir", "../..\n"));
  EXPECT_THAT(get("worktrees", "cwd=" + top), HasSubstr(home));
  EXPECT_FALSE(opens(home));
  EXPECT_THAT(remove(home, true), StartsWith("400"));
  EXPECT_TRUE(exists(home + "/secret"));

  // A link to it in a folder without a repository.
  ASSERT_TRUE(create_folders(folder / "plain"));
  folder.link(folder / "project", "plain/link");
  add_allowed_root(state.workspace_roots, folder / "plain");
  EXPECT_THAT(get("git/diff", "cwd=" + (folder / "plain") + "&path=" + (folder / "plain/link/file")),
              StartsWith("403"));

  // A folder that says it belongs to somebody's project.
  run({"init", "-q", "-b", "main", "project"});
  run({"-C", "project", "commit", "-q", "--allow-empty", "-m", "first"});
  run({"-C", "project", "worktree", "add", "-q", "../real"});
  const std::string forged = top + "/forged", project = folder / "project";
  ASSERT_TRUE(write_file(forged + "/.git", "gitdir: " + project + "/.git/worktrees/real\n"));
  EXPECT_THAT(get("worktrees", "cwd=" + forged), HasSubstr(R"("projectRoot":")" + forged));
  EXPECT_FALSE(opens(project) || opens(folder / "real"));
  const Json branch{{"cwd", forged}, {"branch", "x"}};
  EXPECT_THAT(ask("POST", "worktrees", write_json(branch)), StartsWith("403"));
  const Json worktree{{"cwd", forged}, {"path", folder / "real"}, {"force", true}};
  EXPECT_THAT(ask("DELETE", "worktrees", write_json(worktree)), StartsWith("403"));
  EXPECT_TRUE(exists(folder / "real"));

  // Settings that call another folder the checkout.
  run({"-C", top, "config", "core.worktree", home});
  EXPECT_THAT(get("git/status", "cwd=" + top), HasSubstr(R"("isGitRepository":false)"));
}

}  // namespace
}  // namespace corvid::server
