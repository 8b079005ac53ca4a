#include <filesystem>

#include "base/text.h"
#include "server/routes/routes_fixture.h"

namespace corvid::server {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

struct FileRoutes : RoutesTest {
  FileRoutes() {
    create_folders(project + "/sub").value();
    create_folders(outside).value();
    write_file(outside + "/secret", "secret").value();
    write_file(project + "/a.txt", "one\n").value();
    std::filesystem::create_directory_symlink(outside, project + "/out");
    add_allowed_root(state.workspace_roots, project);
  }
  std::string get(const std::string& path, const std::string& type) const {
    return ask("GET", "files" + path, "", "type=" + type);
  }
  std::string post(const std::string& path, const std::string& type, const Json& body) const {
    return ask("POST", "files" + path, write_json(body), "type=" + type);
  }
  http::Response upload(const std::string& query,
                        const std::vector<std::pair<std::string, std::string>>& files,
                        const std::string& end = "--x--") const {
    std::string body;
    for (const auto& [path, content] : files)
      body += "--x\r\nContent-Disposition: form-data; name=\"paths\"\r\n\r\n" + path +
              "\r\n--x\r\nContent-Disposition: form-data; name=\"files\"; filename=\"f\"\r\n\r\n" + content +
              "\r\n";
    http::Request request{.method = "POST",
                          .path = "/api/files" + project,
                          .query = query,
                          .headers = {{"Content-Type", "multipart/form-data; boundary=x"}},
                          .body = body + end};
    return app.handle(request);
  }

  const std::string project = folder / "project", outside = folder / "outside";
  const std::string denied = R"(403 {"error":"Access denied"})";
};

TEST_F(FileRoutes, JudgePathsByWhereTheyLead) {
  EXPECT_THAT(get(project, "list"), StartsWith(R"(200 {"entries":[{"name":"out","isDir":true)"));
  EXPECT_EQ(get(project + "/out/secret", "read"), denied);
  EXPECT_EQ(get(project + "/out/../outside/secret", "read"), denied);
  EXPECT_EQ(get(project + "/missing", "read"), R"(404 {"error":"Not found"})");
  EXPECT_EQ(get(project, "LIST"), R"(400 {"error":"Invalid file request type"})");
  EXPECT_THAT(get(outside + "/secret", "edit"), HasSubstr(R"("text":"secret",)"));
  EXPECT_THAT(get(outside + "/secret", "edit"), HasSubstr(R"("external":true)"));
  EXPECT_EQ(post(project + "/out", "mkdir", {{"name", "x"}}), denied);
  // The link itself belongs to the project.
  EXPECT_EQ(post(project + "/out", "allow-link", {{"target", project + "/out"}}),
            fmt::format(R"(200 {{"path":"{}/out"}})", project));
  EXPECT_THAT(get(project + "/out/secret", "read"), HasSubstr(R"("content":"secret")"));
  EXPECT_EQ(ask("DELETE", "files" + project + "/out"), R"(200 {"deleted":true})");
  EXPECT_TRUE(is_file(outside + "/secret"));
  for (const std::string& root : {project, project + "/sub/..", outside})
    EXPECT_EQ(ask("DELETE", "files" + root), R"(400 {"error":"Refusing to delete a project root"})");
  EXPECT_EQ(ask("DELETE", "files" + folder.path()), denied);
}

TEST_F(FileRoutes, FindNamesThatAreNoTextByWhatIsShown) {
  const std::string shown = project + "/b\uFFFDd/n\uFFFD.txt";
  create_folders(project +
                 "/b\xFF"
                 "d")
      .value();
  write_file(project +
                 "/b\xFF"
                 "d/n\xFE.txt",
             "two\n")
      .value();
  EXPECT_THAT(get(shown, "read"), HasSubstr("two"));
  EXPECT_THAT(post(shown, "rename", {{"name", "plain"}}), StartsWith("200 "));
  EXPECT_TRUE(is_file(project + "/b\xFF"
                                "d/plain"));
  write_file(project + "/x\xFE", "").value();
  write_file(project + "/x\xFF", "").value();
  EXPECT_THAT(ask("DELETE", "files" + project + "/x\uFFFD"), Not(StartsWith("200 ")));
}

TEST_F(FileRoutes, SaveWhatNobodyElseHasChanged) {
  const std::string file = project + "/a.txt";
  const auto save = [&](const std::string& text, const std::string& base) {
    return post(file, "write", {{"text", text}, {"base", base}});
  };
  EXPECT_EQ(save("two\n", sha256_hex("one\n")),
            fmt::format(R"(200 {{"sha256":"{}","size":4}})", sha256_hex("two\n")));
  EXPECT_EQ(save("three\n", sha256_hex("one\n")),
            fmt::format(R"(409 {{"reason":"conflict","error":"The file changed on disk","sha256":"{}"}})",
                        sha256_hex("two\n")));
  EXPECT_THAT(post(file, "write", {{"text", ""}}), StartsWith(R"(400 {"error":"Failed to deserialize)"));
  EXPECT_THAT(post(outside + "/secret", "write", {}), StartsWith("403 "));
  EXPECT_THAT(post(outside + "/secret", "write&confirmExternal=1", {}), StartsWith("400 "));
}

TEST_F(FileRoutes, SendBytesThatDoNoHarm) {
  write_file(project + "/a\"b.svg", "<svg/>").value();
  http::Request request{.method = "GET", .path = "/api/files" + project + "/a%22b.svg", .query = "type=read"};
  const http::Response picture = app.handle(request);
  EXPECT_EQ(picture.headers.get("Content-Type"), "image/svg+xml");
  EXPECT_THAT(picture.headers.get("Content-Security-Policy"), HasSubstr("sandbox"));
  request.query = "type=download";
  request.headers = {{"Range", "bytes=1-3"}};
  const http::Response part = app.handle(request);
  EXPECT_EQ(part.status, 206);
  EXPECT_EQ(part.headers.get("Content-Range"), "bytes 1-3/6");
  EXPECT_EQ(part.headers.get("Content-Disposition"), R"(attachment; filename="a\"b.svg")");
}

TEST_F(FileRoutes, TakeWholeFolders) {
  const auto text = [](const http::Response& response) {
    return fmt::format("{} {}", response.status, std::get<std::string>(response.body));
  };
  EXPECT_EQ(text(upload("", {{"docs/new", "1"}, {"a.txt", "2"}})),
            R"(409 {"error":"One or more files already exist","conflicts":["a.txt"],"nonReplaceable":[]})");
  EXPECT_FALSE(exists(project + "/docs"));
  EXPECT_THAT(text(upload("conflict=skip", {{"docs/new", "1"}, {"a.txt", "2"}})),
              HasSubstr(R"("skipped":["a.txt"])"));
  EXPECT_EQ(read_file(project + "/a.txt").value(), "one\n");
  EXPECT_THAT(
      text(upload("conflict=replace", {{"a.txt", "2"}, {"sub", "3"}})),
      HasSubstr(R"("errors":[{"name":"sub","error":"Cannot replace a directory or symbolic link"}])"));
  EXPECT_EQ(read_file(project + "/a.txt").value(), "2");
  EXPECT_THAT(text(upload("", {{"x", "1"}}, "--x\r\nContent-Dis")), StartsWith("400 "));
  EXPECT_THAT(text(upload("", {{"none/deep/" + std::string(300, 'x'), "1"}})), HasSubstr("name too long"));
  EXPECT_FALSE(exists(project + "/none"));
  EXPECT_FALSE(exists(project + "/x"));
  EXPECT_EQ(post(project, "upload-check", {{"paths", {"a.txt", "sub", "y"}}}),
            R"(200 {"conflicts":["a.txt","sub"],"nonReplaceable":["sub"]})");
  ASSERT_TRUE(create_folders(project + "/.git/hooks"));
  for (const char* place : {"/.git", "/.git/hooks"})
    EXPECT_EQ(post(project + place, "upload-check", {{"paths", {"config"}}}),
              R"(400 {"error":"Refusing to touch .git"})");
}

TEST_F(FileRoutes, FindFiles) {
  const auto find = [&](const std::string& query) { return ask("GET", "file-index", "", query); };
  EXPECT_EQ(find("cwd=" + project + "&q=AT"), R"(200 {"matches":[{"path":"a.txt","isDir":false}]})");
  EXPECT_EQ(find("cwd=" + project), R"(200 {"files":["a.txt"],"truncated":false})");
  EXPECT_EQ(find("cwd=sub"), R"(400 {"error":"cwd must be an absolute path"})");
  EXPECT_EQ(find("cwd=" + project + "/a.txt"), R"(404 {"error":"Directory not found"})");
}

}  // namespace
}  // namespace corvid::server
