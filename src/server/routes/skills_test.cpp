#include "server/routes/routes_fixture.h"

namespace corvid::server {
namespace {

using testing::HasSubstr;

class SkillRoutesTest : public RoutesTest {
 protected:
  SkillRoutesTest() {
    EXPECT_TRUE(create_folders(folder / "project"));
    add_allowed_root(state.workspace_roots, folder / "project");
    EXPECT_TRUE(write_file(skill, "---\ndescription: x\n---\n"));
  }
  const std::string skill = folder / "agent/skills/one/SKILL.md";
};

TEST_F(SkillRoutesTest, GiveOutDocumentsOfSkillsAlone) {
  ASSERT_TRUE(write_file(folder / "agent/auth.json", "{}"));
  ASSERT_TRUE(write_file(folder / "private.md", "private"));
  ASSERT_TRUE(write_file(folder / "agent/skills/one/more/notes.MD", "notes"));
  folder.link(folder / "private.md", "agent/skills/one/link.md");
  folder.link(folder / "agent/auth.json", "agent/skills/one/auth.md");
  const std::string denied = R"(403 {"error":"Access denied"})";
  const std::string outside = R"(400 {"error":"Document path must stay inside the skill folder"})";
  const std::string other_kind = R"(415 {"error":"Only Markdown documents can be opened"})";
  const std::array<std::string, 2> cases[] = {
      {"", R"(400 {"error":"filePath is required"})"},
      {"filePath=" + skill, R"(200 {"content":"---\ndescription: x\n---\n"})"},
      {"filePath=" + skill + "&document=more/notes.MD", R"(200 {"content":"notes"})"},
      {"filePath=" + skill + "&document=more/../../x.md", outside},
      {"filePath=" + skill + "&document=a.txt", other_kind},
      {"filePath=" + skill + "&document=link.md", R"(403 {"error":"Document is outside the skill folder"})"},
      {"filePath=" + (folder / "agent/auth.json"), other_kind},
      {"filePath=" + (folder / "agent/skills/one/auth.md"), other_kind},
      {"filePath=" + (folder / "agent/skills/one/link.md"), denied},
      {"filePath=" + (folder / "agent/../private.md"), denied},
      {"filePath=" + skill + "&cwd=/usr", denied},
  };
  for (const auto& [query, answer] : cases)
    EXPECT_EQ(ask("GET", "skills/content", "", query), answer) << query;
}

TEST_F(SkillRoutesTest, SwitchSeveralAndSayWhichFailed) {
  const std::string body = fmt::format(
      R"({{"disableModelInvocation":true,"filePath":"{}","filePaths":["/etc/x.md","{}/agent/auth.json",1]}})",
      skill, folder.path());
  EXPECT_EQ(ask("PATCH", "skills", body),
            fmt::format(
                R"(200 {{"results":[{{"filePath":"{}"}},{{"filePath":"/etc/x.md","error":"Access denied"}},)"
                R"({{"filePath":"{}/agent/auth.json","error":"Not a skill file"}}]}})",
                skill, folder.path()));
  EXPECT_THAT(ask("GET", "skills", "", "cwd=" + (folder / "project")),
              HasSubstr(R"("disableModelInvocation":true)"));
}

TEST_F(SkillRoutesTest, RefuseWhatTheyCannotDo) {
  const std::array<const char*, 3> cases[] = {
      {"install", R"({"package":" "})", R"(400 {"error":"package required"})"},
      {"install", R"({"package":"a/b","scope":"project"})",
       R"(400 {"error":"cwd required for project install"})"},
      {"install", R"({"package":"a/b","cwd":"/usr"})", R"(403 {"error":"Access denied"})"},
      {"update", R"({"package":"a/b","cwd":"/usr","scope":null})",
       R"(400 {"error":"cwd, package, and scope are required"})"},
      {"check", R"({"cwd":" "})", R"(400 {"error":"cwd required"})"},
      {"search", R"({"query":" "})", R"(400 {"error":"query required"})"},
  };
  for (const auto& [path, body, answer] : cases)
    EXPECT_EQ(ask("POST", std::string("skills/") + path, body), answer) << body;
  const std::string project = R"({"cwd":")" + (folder / "project") + '"';
  EXPECT_EQ(ask("POST", "skills/check", project + R"(,"package":"a/b@c","scope":"user"})"),
            R"(400 {"error":"package and scope must be provided together"})");
  EXPECT_EQ(ask("POST", "skills/check", project + R"(,"package":"a/b@c","scope":"global"})"),
            R"(404 {"error":"Installed skill not found"})");
}

}  // namespace
}  // namespace corvid::server
