/*
 * Tests which skills load_skills finds, in what order, under which names, and what it reports
 * about the rest. Each test lays out files below a temporary folder through the fixture, loads
 * them and compares. Most recognize a skill by its description, which write_skill sets to the
 * file's own path. Trust in the project is switched on midway where it matters, to show the
 * difference.
 */
#include "core/resources/skills.h"

#include "base/text.h"
#include "core/settings/project_fixture.h"
#include "core/settings/trust.h"

namespace corvid {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class SkillsTest : public ProjectTest {
 protected:
  void write_skill(const std::string& name) const { write(name, "---\ndescription: " + name + "\n---\n"); }
  LoadedSkills load() const { return load_skills(paths, project); }
  /// The files that they come from.
  static std::vector<std::string> origins(const LoadedSkills& loaded) {
    // Works because write_skill puts the path into the description; tests that write their own
    // front matter get their own words back.
    std::vector<std::string> descriptions;
    for (const auto& [skill, resource] : loaded.skills) descriptions.push_back(skill.description);
    return descriptions;
  }
};

// Loads the same files twice. Before trust only the user's skills count, and afterwards the
// project's join them in a fixed order, with packages behind the plain folders.
TEST_F(SkillsTest, ComeFromAllPlacesOnceTheProjectIsTrusted) {
  write_skill("repo/app/.nimbo/skills/own/SKILL.md");
  write_skill("repo/app/listed/by-project/SKILL.md");
  write_skill("repo/app/.agents/skills/near/SKILL.md");
  write_skill("repo/.agents/skills/far/SKILL.md");
  // Expected in neither list: it lies above the repository, whose top is marked by the .git
  // written below. A .git that is a file marks it just as well.
  write_skill(".agents/skills/beyond/SKILL.md");
  write_skill("repo/app/.nimbo/npm/node_modules/theirs/skills/from-their-package/SKILL.md");
  write_skill("repo/app/.nimbo/git/local/copied/skills/copied-package/SKILL.md");
  write("repo/.git", "gitdir: elsewhere");
  // Paths are relative to the settings file's folder, so "../listed" is repo/app/listed. Of the
  // packages, the first two have copies under .nimbo, and "missing" has none.
  write("repo/app/.nimbo/settings.json",
        R"({"skills": ["../listed"], "packages": ["theirs", "/gone/copied", "missing"]})");
  write_skill("home/.agents/skills/shared/SKILL.md");
  write_skill("agent/skills/mine/SKILL.md");
  write_skill("agent/skills/mine-too/SKILL.md");
  // Left out by the pattern "!wip*" in the user's settings.
  write_skill("agent/skills/wip/SKILL.md");
  write_skill("agent/npm/node_modules/pack/skills/packed/SKILL.md");
  write("agent/settings.json",
        R"({"skills": ["!wip*"], "packages": [{"source": "pack", "skills": ["packed"]}]})");

  const std::vector<std::string> of_user{"home/.agents/skills/shared/SKILL.md", "agent/skills/mine/SKILL.md",
                                         "agent/skills/mine-too/SKILL.md",
                                         "agent/npm/node_modules/pack/skills/packed/SKILL.md"};
  EXPECT_EQ(origins(load()), of_user);
  // The project's settings don't count yet, so the package that they name isn't missed either.
  EXPECT_THAT(find_resources(paths, project, ResourceKind::skills).missing_packages, IsEmpty());

  ASSERT_TRUE(set_trust(paths, project, true));
  EXPECT_THAT(origins(load()),
              ElementsAre("repo/app/listed/by-project/SKILL.md", "repo/app/.nimbo/skills/own/SKILL.md",
                          "repo/app/.agents/skills/near/SKILL.md", "repo/.agents/skills/far/SKILL.md",
                          of_user[0], of_user[1], of_user[2],
                          "repo/app/.nimbo/npm/node_modules/theirs/skills/from-their-package/SKILL.md",
                          "repo/app/.nimbo/git/local/copied/skills/copied-package/SKILL.md", of_user[3]));
  EXPECT_THAT(find_resources(paths, project, ResourceKind::skills).missing_packages, ElementsAre("missing"));
}

// Folders and links that belong to another user are ignored even in a trusted project.
TEST_F(SkillsTest, StrangersAddNoneFromAbove) {
  // With -h, chown changes a link itself and not what it points to, which the last step depends
  // on. The result is false when it isn't permitted.
  const auto give = [&](const char* name, int owner) {
    return std::system(fmt::format("chown -h {} {}", owner, folder / name).c_str()) == 0;
  };
  write_skill(".agents/skills/theirs/SKILL.md");
  write_skill("prepared/skills/theirs/SKILL.md");
  if (!give(".agents/skills", 1234)) GTEST_SKIP() << "only root can give files away";
  EXPECT_TRUE(load().project_trusted);  // there is nothing to trust it with
  EXPECT_THAT(origins(load()), IsEmpty());
  // Back in root's hands the folder counts, and so there is something to trust again.
  ASSERT_TRUE(give(".agents/skills", 0));
  EXPECT_FALSE(load().project_trusted);
  ASSERT_TRUE(set_trust(paths, project, true));
  EXPECT_THAT(origins(load()), ElementsAre(".agents/skills/theirs/SKILL.md"));

  // The target belongs to the right user and only the link doesn't, which is enough to leave its
  // skills out.
  folder.link("../prepared", "repo/.agents");
  ASSERT_TRUE(give("repo/.agents", 1234));
  EXPECT_THAT(origins(load()), ElementsAre(".agents/skills/theirs/SKILL.md"));
}

// Two of the files give skills, three give problems, and the others are passed over without a
// word.
TEST_F(SkillsTest, ABrokenOneCostsOnlyItself) {
  write("agent/skills/a/SKILL.md", "---\nname: same\ndescription: first\n---\n");
  write("agent/skills/b/SKILL.md", "---\nname: same\ndescription: second\n---\n");
  write("agent/skills/c/SKILL.md", "---\nname: [\ndescription: c\n---\n");
  write("agent/skills/d/SKILL.md", "no description");
  write("agent/skills/e/SKILL.md",
        "---\nname: ' '\ndescription: use it: now\ndisable-model-invocation: true\n---");
  // Plain Markdown needs no description, so this adds no problem, unlike d/SKILL.md with the same
  // lack.
  write("agent/skills/readme.md", "no skill");
  // Points back to the folder above, so following it without a check would never end.
  folder.link("..", "agent/skills/f");

  const LoadedSkills loaded = load();
  EXPECT_THAT(origins(loaded), ElementsAre("first", "use it: now"));
  // The blank name falls back to the folder's.
  EXPECT_EQ(loaded.skills[1].skill.name, "e");
  EXPECT_TRUE(loaded.skills[1].skill.only_by_user);
  ASSERT_EQ(loaded.problems.size(), 3u);
  // The temporary folder differs from run to run, so its path is cut out before comparing.
  EXPECT_EQ(replace_all(write_json(to_json(loaded.problems[0])), folder.path(), ""),
            R"({"type":"collision","message":"name \"same\" collision","path":"/agent/skills/b/SKILL.md",)"
            R"("collision":{"resourceType":"skill","name":"same","winnerPath":"/agent/skills/a/SKILL.md",)"
            R"("loserPath":"/agent/skills/b/SKILL.md"}})");
  EXPECT_THAT(loaded.problems[1].message, testing::HasSubstr("line "));
  EXPECT_EQ(loaded.problems[2].message, "description is required");
}

// a.md takes the folder's name, "skills". b.md and c.md find it taken and are put off under their
// own names. d.md claims "c" outright, so when c.md comes up last, it collides and drops out, and
// "b" ends the list.
TEST_F(SkillsTest, PlainFilesInOneFolderAllHaveNames) {
  for (const char* file : {"a.md", "b.md", "c.md", "zebra/SKILL.md"})
    write_skill(fmt::format("agent/skills/{}", file));
  write("agent/skills/d.md", "---\nname: c\ndescription: d\n---\n");
  std::vector<std::string> names;
  for (const auto& [skill, resource] : load().skills) names.push_back(skill.name);
  EXPECT_THAT(names, ElementsAre("skills", "c", "zebra", "b"));
}

// sub/one is reached through two of the listed folders but appears once, where it was found first.
// The .gitignore matches none of the skills.
TEST_F(SkillsTest, FoldersMayBeListedInsideEachOther) {
  write_skill("listed/sub/one/SKILL.md");
  write_skill("listed/two/SKILL.md");
  write_skill("listed/three/plain.md");
  write("listed/sub/.gitignore", "/left/out\n");
  write("agent/settings.json",
        fmt::format(R"({{"skills": ["{0}/sub", "{0}", "{0}/three"]}})", folder / "listed"));
  EXPECT_THAT(origins(load()),
              ElementsAre("listed/sub/one/SKILL.md", "listed/two/SKILL.md", "listed/three/plain.md"));
}

}  // namespace
}  // namespace corvid
