#include "core/resources/skill_install.h"

#include "core/resources/install_fixture.h"
#include "core/resources/skill_switch.h"
#include "core/resources/skill_updates.h"
#include "core/settings/trust.h"

namespace corvid {
namespace {

using testing::HasSubstr;

class SkillInstallTest : public InstallTest {
 protected:
  Result<SkillRecord> install(const std::string& name, const SkillPlace& place = {.scope = "global"}) const {
    return install_skill("file://" + root + "@" + name, place, CancelToken::none());
  }
  /// What the check says of the only skill that a lock file knows.
  std::string check() const {
    std::vector<SkillOrigin> installed;
    for (SkillRecord& skill : list_skills(paths, project).skills)
      if (skill.install) installed.push_back(*std::move(skill.install));
    const auto updates = check_skill_updates(installed, CancelToken::none());
    return updates.size() == 1 ? updates[0].state + updates[0].message.value_or("") : "no single skill";
  }

  const std::string skills = home + "/.agents/skills";
};

TEST_F(SkillInstallTest, IsUpToDateUntilItsSourceChanges) {
  ASSERT_TRUE(set_trust(paths, project, true));
  write("a/other/SKILL.md", "---\nname: other\ndescription: x\n---\n");
  write("b/Review/SKILL.md", "---\nname: review\ndescription: first\n---\n");
  write("b/Review/more/notes.md", "Notes");
  folder.link("/etc/passwd", "repo/b/Review/link");
  commit();
  for (const char* scope : {"global", "project"}) {
    const SkillPlace place{.scope = scope, .project = project};
    const auto installed = install("REVIEW", place);
    ASSERT_TRUE(installed) << installed.error().message;
    EXPECT_EQ(read_file(installed->base_dir + "/more/notes.md"), "Notes");
    EXPECT_FALSE(link_info(installed->base_dir + "/link"));
    EXPECT_EQ(check(), "up-to-date");

    ASSERT_TRUE(switch_skill(installed->file_path, /*only_by_user=*/true));
    write("b/Review/more/notes.md", scope);
    commit();
    EXPECT_EQ(check(), "update-available");
    const auto updated = install_skill(installed->install->package, place, CancelToken::none());
    ASSERT_TRUE(updated) << updated.error().message;
    EXPECT_FALSE(updated->kept);
    EXPECT_TRUE(updated->only_by_user);
    EXPECT_EQ(read_file(installed->base_dir + "/more/notes.md"), scope);
    EXPECT_EQ(check(), "up-to-date");

    write("b/Review/more/notes.md", "Notes");
    commit();
    ASSERT_TRUE(remove_tree(installed->base_dir));
  }
}

TEST_F(SkillInstallTest, KeepsWhatSomebodyHasChanged) {
  for (const char* text :
       {"---\nname: review\ndescription: x\n---\nNo last line break",
        "---\nname: review\ndisable-model-invocation: false\ndescription: x\n---\n",
        "---\r\nname: review\r\ndescription: x\r\ndisable-model-invocation: true\r\n---\r\n"}) {
    write("review/SKILL.md", text);
    commit();
    const auto installed = install("review");
    ASSERT_TRUE(installed) << installed.error().message;
    ASSERT_TRUE(switch_skill(installed->file_path, !installed->only_by_user));
    EXPECT_FALSE(install("review")->kept) << text;
  }
  for (const char* name : {".review-old", ".review-old-2"}) {
    ASSERT_TRUE(write_file(skills + "/review/mine.md", name));
    const auto updated = install("review");
    ASSERT_TRUE(updated) << updated.error().message;
    EXPECT_EQ(updated->kept, skills + "/" + name);
    EXPECT_EQ(read_file(skills + "/" + name + "/mine.md"), name);
    EXPECT_FALSE(exists(skills + "/review/mine.md"));
  }
  EXPECT_EQ(list_skills(paths, project).skills.size(), 1u);
}

TEST_F(SkillInstallTest, GoesOnUnderTheNameThatItsAuthorHasGivenIt) {
  const auto rename = [&](const char* name) {
    write("folder/SKILL.md", fmt::format("---\nname: {}\ndescription: x\n---\n", name));
    commit();
  };
  rename("first");
  const auto installed = install("first");
  ASSERT_TRUE(installed) << installed.error().message;
  ASSERT_TRUE(switch_skill(installed->file_path, /*only_by_user=*/true));

  rename("second");
  const auto renamed = install("first");
  ASSERT_TRUE(renamed) << renamed.error().message;
  EXPECT_EQ(renamed->name, "second");
  EXPECT_TRUE(renamed->only_by_user);
  EXPECT_FALSE(renamed->kept);
  EXPECT_FALSE(exists(skills + "/first"));
  EXPECT_EQ(check(), "up-to-date");

  ASSERT_TRUE(write_file(skills + "/second/mine.md", "Mine"));
  rename("third");
  const auto changed = install("second");
  ASSERT_TRUE(changed) << changed.error().message;
  EXPECT_EQ(changed->kept, skills + "/.third-old");
  EXPECT_EQ(read_file(skills + "/.third-old/mine.md"), "Mine");
  EXPECT_EQ(check(), "up-to-date");
}

TEST_F(SkillInstallTest, TakesNoOtherSkillForOneThatHasGotItsNameOrFolder) {
  const auto write_skill = [&](const std::string& place, const char* name) {
    write(place + "/SKILL.md", fmt::format("---\nname: {}\ndescription: {}\n---\n", name, place));
  };
  write_skill("a", "review");
  write_skill("b", "deploy");
  commit();
  for (const char* name : {"review", "deploy"}) ASSERT_TRUE(install(name));

  write_skill("c", "review");
  write_skill("a", "index");
  commit();
  const auto moved = install("review");
  ASSERT_TRUE(moved) << moved.error().message;
  EXPECT_EQ(moved->name, "review");

  write_skill("c", "deploy");
  write_skill("b", "other");
  commit();
  EXPECT_EQ(install("review").error().message,
            "review is called deploy now, and another skill has that name");
  EXPECT_THAT(read_file(skills + "/deploy/SKILL.md").value(), HasSubstr("description: b"));
  EXPECT_THAT(read_file(skills + "/review/SKILL.md").value(), HasSubstr("description: c"));
}

TEST_F(SkillInstallTest, LeavesAloneWhatIsNotItsOwn) {
  write("outside/SKILL.md", "---\nname: ../../outside\n---\n");
  write("mine/SKILL.md", "---\nname: mine\n---\n");
  commit();
  EXPECT_THAT(install("outside").error().message, HasSubstr("../../outside"));

  ASSERT_TRUE(write_file(skills + "/mine/SKILL.md", "I wrote this"));
  EXPECT_THAT(install("mine").error().message, HasSubstr(skills + "/mine"));
  EXPECT_EQ(read_file(skills + "/mine/SKILL.md"), "I wrote this");

  const std::string lock = home + "/.agents/.skill-lock.json";
  ASSERT_TRUE(write_file(lock, "{damaged"));
  EXPECT_THAT(install("anything").error().message, HasSubstr(lock));
  EXPECT_EQ(read_file(lock), "{damaged");
  EXPECT_EQ(list_folder(skills)->size(), 1u);
}

TEST_F(SkillInstallTest, ASkillAtTheTopIsCalledAfterItsRepository) {
  write("SKILL.md", "---\ndescription: x\n---\n");
  commit();
  const auto installed = install("");
  ASSERT_TRUE(installed) << installed.error().message;
  EXPECT_EQ(installed->file_path, skills + "/repo/SKILL.md");
  EXPECT_FALSE(exists(skills + "/repo/.git"));
  EXPECT_EQ(check(), "up-to-date");
}

TEST(SkillPackage, MayBeAnAddressWithAnAtSign) {
  const std::array<const char*, 3> cases[] = {
      {"owner/repo", "owner/repo", ""},
      {"owner/repo@my-skill", "owner/repo", "my-skill"},
      {"owner/repo@", "owner/repo", ""},
      {"git@host:owner/repo", "git@host:owner/repo", ""},
      {"https://me@host/owner/repo.git@skill", "https://me@host/owner/repo.git", "skill"},
      {"@whole", "@whole", ""},
  };
  for (const auto& [text, source, name] : cases) {
    const SkillPackage package = parse_skill_package(text);
    EXPECT_EQ(package.source, source);
    EXPECT_EQ(package.name, name);
  }
}

}  // namespace
}  // namespace corvid
