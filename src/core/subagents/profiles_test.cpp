/*
 * Runs listing, lookup, saving, switching and deleting against real files in the folders of the
 * fixture. Tests write Markdown or settings by hand, call the public functions, then compare the
 * answer and often the exact text on disk, since what must survive a change matters as much as
 * what changes. The user's kinds lie in `agent/agents` and the project's in
 * `repo/app/.nimbo/agents`. The project isn't trusted, so lookups leave its kinds out, while
 * `names()` asks for them outright.
 */
#include "core/subagents/profiles.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "core/settings/project_fixture.h"
#include "core/settings/settings.h"

namespace corvid {
namespace {

using testing::ElementsAre;

// `places` keeps a reference to `paths`, which comes from the base and so outlives it. `names()`
// writes each kind as scope and name, with " off" when disabled, so that one comparison covers
// order, origin and switch.
class ProfilesTest : public ProjectTest {
 protected:
  std::vector<std::string> names() const {
    std::vector<std::string> names;
    for (const SubagentProfile& profile : list_agent_profiles(places, ProjectProfiles::included))
      names.push_back(profile.scope + " " + profile.name + (profile.enabled ? "" : " off"));
    return names;
  }
  std::string text_of(std::string_view file) const { return read_file(folder / file).value(); }

  const ProfilePlaces places{.paths = paths, .project = project};
};

TEST_F(ProfilesTest, ReadsWhatPeopleWrite) {
  struct Case {
    const char *file, *json;
  };
  // Each fragment is searched in the kind's JSON, so keys that stand side by side there must do so
  // here. Without `tools` a kind gets all seven, while `none` gives an empty list. In "Read, bash,
  // bash" the capital keeps `Read` from counting, and the second `bash` is dropped. Forbidding
  // three of the seven leaves four.
  const Case cases[] = {
      {"Just do it.",
       R"("tools":["read","bash","edit","write","grep","find","ls"],"loadSkills":false,"loadExtensions":false)"},
      {"---\ntools: none\n---\n", R"("tools":[],"loadSkills":false,"loadExtensions":false)"},
      {"---\ntools: Read, bash, bash\n---\n",
       R"("tools":["bash"],"loadSkills":false,"loadExtensions":false)"},
      {"---\ntools: read, ext:gh/create_issue\ndisallowed_tools: EXT:GH\n---\n",
       R"("tools":["read"],"disallowedExtensionTools":["EXT:GH"],"loadSkills":false,"loadExtensions":true)"},
      {"---\ndisallowed_tools: [bash, write, edit]\nskills: [a, b]\nextensions: '*'\n---\n",
       R"("tools":["read","grep","find","ls"],"skills":["a","b"],"loadSkills":true,"loadExtensions":true)"},
  };
  for (const auto& [file, json] : cases) {
    write("agent/agents/notes.md", file);
    const auto profile = read_agent_profile(folder / "agent/agents/notes.md", "global");
    ASSERT_TRUE(profile) << file;
    EXPECT_THAT(write_json(to_json(*profile)), testing::HasSubstr(json)) << file;
  }
  // The data must be keys with values. A list between the dashes is no kind at all, not one with
  // defaults.
  write("agent/agents/notes.md", "---\n- a list\n---\n");
  EXPECT_FALSE(read_agent_profile(folder / "agent/agents/notes.md", "global"));
}

TEST_F(ProfilesTest, AreListedByWhatPeopleCallThem) {
  // Sorted without regard to case, the display names run "A custom one", "alpha", "Explore",
  // "General purpose", "Plan". `zeta` has no `name` and takes that of its file, and `x.MD` is left
  // out for its ending.
  write("agent/agents/zeta.md", "---\ndisplay_name: alpha\n---\n");
  write("agent/agents/x.MD", "");
  write("repo/app/.nimbo/agents/mine.md", "---\nname: explore\ndisplay_name: A custom one\n---\nLook.");
  // The answer is checked because the list alone wouldn't tell a failed switch from a wrong order.
  // "PLAN" also shows that case doesn't matter for built-in kinds.
  ASSERT_TRUE(set_agent_profile_enabled(places, "builtin", "PLAN", false));
  EXPECT_THAT(names(), ElementsAre("project explore", "global zeta", "builtin explore",
                                   "builtin general-purpose", "builtin plan off"));
  // A project that nobody trusts has no say.
  EXPECT_EQ(resolve_subagent_profile(places, "Explore")->scope, "builtin");
  EXPECT_EQ(resolve_subagent_profile(places, " ")->name, "general-purpose");
  EXPECT_EQ(resolve_subagent_profile(places, "x").error().message, "Agent profile not found: x");
}

TEST_F(ProfilesTest, KeepWhatOnlyOthersUnderstand) {
  // The file's name differs from the kind's on purpose: the save must find it by `name`. Of the
  // old data, `author_note` and `ext:gh` stay. `model` goes, because the request has none, and
  // `read` gives way to `grep`.
  const std::string before =
      "---\nname: reviewer\nauthor_note: 'off'\nmodel: old\ntools: read, ext:gh\n---\nBe strict.\n";
  write("agent/agents/other-name.md", before);
  const auto saved = save_agent_profile(
      places, "global",
      Json{{"name", "reviewer"}, {"description", "a: b"}, {"tools", {"grep"}}, {"systemPrompt", "Be kind."}});
  ASSERT_TRUE(saved) << saved.error().message;
  EXPECT_EQ(saved->file_path, folder / "agent/agents/other-name.md");
  EXPECT_EQ(text_of("agent/agents/other-name.md"),
            "---\ndescription: \"a: b\"\ndisplay_name: reviewer\ntools: grep, ext:gh\nload_skills: false\n"
            "load_extensions: false\ncodemode: off\nenabled: true\ninherit_context: false\n"
            "run_in_background: false\nprompt_mode: append\nname: reviewer\nauthor_note: off\n---\n\n"
            "Be kind.\n");

  const std::string whole = text_of("agent/agents/other-name.md");
  // Switching off replaces the line `enabled: true`, and switching on removes it. The text thus
  // ends up one line shorter than the saved one and is otherwise equal.
  EXPECT_FALSE(set_agent_profile_enabled(places, "global", "reviewer", false)->enabled);
  EXPECT_TRUE(set_agent_profile_enabled(places, "global", "reviewer", true)->enabled);
  EXPECT_EQ(text_of("agent/agents/other-name.md"), replace_all(whole, "enabled: true\n", ""));
  EXPECT_TRUE(delete_agent_profile(places, "global", "reviewer"));
  // The second call finds no file and must still succeed.
  EXPECT_TRUE(delete_agent_profile(places, "global", "reviewer"));
  EXPECT_FALSE(is_file(folder / "agent/agents/other-name.md"));
}

TEST_F(ProfilesTest, NeverReplaceAFileThatIsNotTheirs) {
  // Three ways for a file to be in the way: data that can't be parsed, another kind's name, and a
  // name with a space in it. Each time the error must name the file and the text must stay as it
  // was.
  const std::pair<const char*, const char*> files[] = {
      {"slip", "---\ndescription: *Always* use this\n---\nMuch work.\n"},
      {"taken", "---\nname: other\n---\nMuch work.\n"},
      {"odd", "---\nname: my helper\n---\nMuch work.\n"},
  };
  for (const auto& [name, text] : files) {
    const std::string file = fmt::format("agent/agents/{}.md", name);
    write(file, text);
    const auto saved = save_agent_profile(places, "global", Json{{"name", name}, {"systemPrompt", "New"}});
    ASSERT_FALSE(saved) << name;
    EXPECT_THAT(saved.error().message, testing::HasSubstr(folder / file));
    EXPECT_EQ(text_of(file), text);
  }
  // Deleting goes by the name inside: `taken` is refused because `taken.md` holds `other`, and
  // asking for `other` removes that very file.
  EXPECT_FALSE(delete_agent_profile(places, "global", "taken"));
  EXPECT_TRUE(delete_agent_profile(places, "global", "other"));

  // The second prompt has 2 << 20 = 2,097,152 bytes. The save has to fail and leave the earlier
  // text in place.
  ASSERT_TRUE(save_agent_profile(places, "global", Json{{"name", "long"}, {"systemPrompt", "Old"}}));
  EXPECT_FALSE(save_agent_profile(places, "global",
                                  Json{{"name", "long"}, {"systemPrompt", std::string(2 << 20, 'x')}}));
  EXPECT_THAT(text_of("agent/agents/long.md"), testing::HasSubstr("Old"));
}

TEST_F(ProfilesTest, HaveTheToolsThatWereChosenLast) {
  // A case that leaves `chosen` out gets `read` and `bash`.
  const struct {
    const char *before, *after;
    std::vector<std::string> chosen = {"read", "bash"};
  } cases[] = {
      {"disallowed_tools: bash, write, ext:gh, WebFetch", "disallowed_tools: ext:gh, WebFetch, write\n"},
      {"disallowed_tools: [Bash]", "---\n"},
      {"disallowed_tools: all", "disallowed_tools: edit, write, grep, find, ls\n"},
      {"disallowed_tools: Bash, write", "disallowed_tools: Bash, write\n", {"read"}},
  };
  for (const auto& [before, after, chosen] : cases) {
    write("agent/agents/x.md", fmt::format("---\n{}\n---\n", before));
    const auto saved = save_agent_profile(places, "global", Json{{"name", "x"}, {"tools", to_json(chosen)}});
    ASSERT_TRUE(saved) << before;
    EXPECT_EQ(saved->tools, chosen) << before;
    EXPECT_THAT(text_of("agent/agents/x.md"), testing::HasSubstr(after)) << before;
  }
}

TEST_F(ProfilesTest, OfAProjectDontReachBeyondIt) {
  // The target reads as a valid kind, so the refusal must come from where the link leads and not
  // from an unreadable file.
  write("home/.bashrc", "---\n---\n");
  ASSERT_TRUE(create_folders(folder / "repo/app/.nimbo/agents"));
  folder.link(folder / "home/.bashrc", "repo/app/.nimbo/agents/trap.md");
  EXPECT_FALSE(save_agent_profile(places, "project", Json{{"name", "trap"}}));
  EXPECT_FALSE(set_agent_profile_enabled(places, "project", "trap", false));
  EXPECT_EQ(text_of("home/.bashrc"), "---\n---\n");

  // Now the folder itself is the link. The real one has to go first to make room for it, and the
  // message shows that the folder's check refuses, before any file is looked at.
  ASSERT_TRUE(remove_tree(folder / "repo/app/.nimbo"));
  folder.link(folder / "home", "repo/app/.nimbo");
  EXPECT_EQ(save_agent_profile(places, "project", Json{{"name", "x"}}).error().message,
            "Agent profile directory is outside the project root");
}

TEST_F(ProfilesTest, SettingsAreNeverReplacedWhenDamaged) {
  // The list is tidied when it is written: " explore " is trimmed, the blank and the number are
  // dropped, and `plan` is added.
  write("agent/agents/settings.json", R"({"disabledBuiltIns": [" explore ", "", 5]})");
  ASSERT_TRUE(set_agent_profile_enabled(places, "builtin", "plan", false));
  EXPECT_THAT(text_of("agent/agents/settings.json"),
              testing::HasSubstr("[\n    \"explore\",\n    \"plan\"\n"));
  write("agent/agents/settings.json", "{ not json");
  EXPECT_FALSE(set_subagents_enabled(paths, true));
  // 3 is within the range, so the error must be about the file and not of the kind `invalid`. 33
  // is refused for its range even though the file is still damaged.
  EXPECT_NE(set_subagent_max_concurrent(paths, 3).error().kind, ErrorKind::invalid);
  EXPECT_EQ(text_of("agent/agents/settings.json"), "{ not json");
  EXPECT_EQ(set_subagent_max_concurrent(paths, 33).error().message,
            "maxConcurrent must be an integer between 1 and 32");
}

}  // namespace
}  // namespace corvid
