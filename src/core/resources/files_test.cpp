/*
 * Runs the searches on real files in a temporary folder and compares paths relative to it.
 * `ElementsAre` checks the order too, so the sorting by name is tested along with the choice of
 * files.
 */
#include "core/resources/files.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "os/temporary_folder.h"

namespace corvid {
namespace {

using testing::ElementsAre;

class ResourceFilesTest : public testing::Test {
 protected:
  void write(std::initializer_list<const char*> names, std::string_view text = "") const {
    // A failed ASSERT_TRUE leaves this function alone; the test that called it runs on.
    for (const char* name : names) ASSERT_TRUE(write_file(folder / name, text));
  }
  std::vector<std::string> relative(const std::vector<ResourceFile>& files) const {
    std::vector<std::string> paths;
    for (const ResourceFile& file : files) paths.push_back(replace_all(file.path, folder.path() + "/", ""));
    return paths;
  }
  const TemporaryFolder folder;
};

TEST_F(ResourceFilesTest, SkillsAreFoundThroughLinksAndIgnoreFiles) {
  write({"top.md", "a/SKILL.md", "a/deeper/SKILL.md", "b/plain.md", "b/wip/SKILL.md", "c/skill.MD",
         "build/SKILL.md", "d/build/SKILL.md", ".hidden/SKILL.md", "node_modules/SKILL.md", "!loud.md"});
  // The line ends in "\r\n", so "b/wip" stays out only if the "\r" isn't taken for part of the
  // rule.
  write({"b/.ignore"}, "wip/\r\n");
  // "/build" is tied to the top, so "d/build" remains. The unescaped "!loud.md" speaks of a file
  // "loud.md"; the one really named "!loud.md" stays ignored.
  write({".gitignore"}, "# build\n/build\n*.md\n!top.md\n!SKILL.md\n!loud.md\n\\!loud.md\n");
  // "d/up" leads back to the starting folder, which has been entered already.
  folder.link("..", "d/up");
  folder.link("nowhere", "e");
  EXPECT_THAT(relative(find_skill_files(folder.path())),
              ElementsAre("a/SKILL.md", "d/build/SKILL.md", "top.md"));
  write({".gitignore"});
  EXPECT_THAT(relative(find_skill_files(folder.path(), PlainSkills::below_top)),
              ElementsAre("a/SKILL.md", "b/plain.md", "build/SKILL.md", "d/build/SKILL.md"));
}

TEST_F(ResourceFilesTest, ExtensionsMayBeFoldersOfTheirOwn) {
  write({"ext/one.ts", "ext/two/index.js", "ext/two/other.ts", "ext/three/main.js", "ext/three/index.ts",
         "ext/note.txt"});
  // "main.js" exists, so index.ts isn't consulted, and the missing file is dropped.
  write({"ext/three/package.json"}, R"({"nimbo": {"extensions": ["main.js", "missing.js"]}})");
  EXPECT_THAT(relative(find_resource_files(ResourceKind::extensions, {folder / "ext", folder / "none"})),
              ElementsAre("ext/one.ts", "ext/three/main.js", "ext/two/index.js"));
}

}  // namespace
}  // namespace corvid
