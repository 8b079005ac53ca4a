/*
 * Gathers the kinds of sub-agents from the program and from folders of Markdown files, finds the
 * one that is asked for, and changes the files of the user and the project. Each listing reads
 * settings and folders afresh, so a change shows in the next one. Lookups walk one sorted list in
 * which the first kind of a name wins, and they let a project in only when it is trusted. A change
 * in a file goes by steps that rely on each other: check the name, settle the folder, find the
 * file by the name it holds, write, then read it back for the answer.
 */
#include "core/subagents/profiles.h"

#include <algorithm>
#include <set>

#include "base/text.h"
#include "core/settings/settings.h"
#include "core/settings/trust.h"
#include "harness/frontmatter.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {
namespace {

// Both the name of the first built-in kind and what a blank name stands for in
// `resolve_subagent_profile`. The two have to agree, or asking without a name would find nothing.
constexpr std::string_view usual_profile = "general-purpose";

std::vector<SubagentProfile> builtin_profiles(const AgentPaths& paths) {
  // The tools of the kinds that are told not to modify files. Giving `bash`, `edit` or `write`
  // here would leave that to their instructions alone.
  const std::vector<std::string> reading{"read", "grep", "find", "ls"};
  std::vector<SubagentProfile> profiles{
      {.name = std::string(usual_profile),
       .display_name = "General purpose",
       .description = "Handle a focused implementation or investigation task",
       .system_prompt = "Work autonomously on the delegated task. Keep the final answer concise and include "
                        "important files, decisions, and remaining risks.",
       .tools = profile_tools()},
      {.name = "explore",
       .display_name = "Explore",
       .description = "Quickly inspect a codebase without modifying it",
       .system_prompt = "Explore the codebase to answer the delegated question. Do not modify files. Report "
                        "concrete findings with file paths and relevant symbols.",
       .tools = reading},
      {.name = "plan",
       .display_name = "Plan",
       .description = "Design an implementation plan without modifying files",
       .system_prompt = "Produce an implementation-ready plan for the delegated task. Inspect the repository "
                        "as needed, do not modify files, and call out dependencies, risks, and verification "
                        "steps.",
       .tools = reading},
  };
  // People may edit this list by hand, so names are trimmed and compared without regard to case: "
  // Plan " switches off `plan`. A name that fits no built-in kind has no effect.
  const auto disabled = load_agents_settings(paths).disabled_built_ins;
  for (SubagentProfile& profile : profiles) {
    profile.scope = "builtin";
    profile.enabled = std::ranges::none_of(disabled, [&](const std::string& name) {
      return equals_ignoring_ascii_case(trim(name), profile.name);
    });
  }
  return profiles;
}

/// The kinds in one folder, by the names of their files.
std::vector<SubagentProfile> read_profiles(const std::string& folder, std::string_view scope) {
  // A folder that can't be listed counts as empty. Sorting by file name fixes which file comes
  // first when two in a folder hold the same name, whatever order the system lists them in.
  auto entries = list_folder(folder).value_or(std::vector<FolderEntry>());
  std::ranges::sort(entries, {}, &FolderEntry::name);
  std::vector<SubagentProfile> profiles;
  for (const FolderEntry& entry : entries) {
    // The ending is compared with its case, so `x.MD` is passed over.
    if (!entry.name.ends_with(".md")) continue;
    if (auto profile = read_agent_profile(join_path(folder, entry.name), scope))
      profiles.push_back(*std::move(profile));
  }
  return profiles;
}

/// The folder of a scope that people may change. In a project, links must not lead out of it.
Result<std::string> changeable_folder(const ProfilePlaces& places, std::string_view scope) {
  if (scope == "global") return join_path(places.paths.agent_dir, "agents");
  if (scope != "project") return fail(ErrorKind::invalid, "Agent scope must be global or project");
  std::string folder = join_path(places.project, ".nimbo/agents");
  // Both paths are made absolute and normalized before they are compared, so a `.nimbo` that links
  // to a folder elsewhere is refused. The folder is returned as it was joined, not normalized, and
  // thus `file_of` builds its paths the same way as `read_profiles`.
  const std::string project = absolute_normalized_path(places.project);
  if (!is_folder(project) || !path_is_within(absolute_normalized_path(folder), project))
    return fail(ErrorKind::invalid, "Agent profile directory is outside the project root");
  return folder;
}

/// The file that holds the kind of that name, though it may be called otherwise, or would hold it. Fails when
/// that one is another kind's.
Result<std::string> file_of(const std::string& folder, std::string_view scope, std::string_view name) {
  // The name inside the file decides, compared with its case. If `other-name.md` holds `reviewer`,
  // then saving, switching or deleting `reviewer` works on that file and makes no `reviewer.md`.
  const std::vector<SubagentProfile> profiles = read_profiles(folder, scope);
  if (const auto own = std::ranges::find(profiles, name, &SubagentProfile::name); own != profiles.end())
    return *own->file_path;
  // No file holds the name, so it would get its own. If `taken.md` holds `other`, asking for
  // `taken` fails here, or a save would overwrite a different kind and a delete would remove it. A
  // file that can't be read as a kind isn't in the list and passes; `save_agent_profile` looks for
  // that itself.
  std::string file = join_path(folder, std::string(name) + ".md");
  for (const SubagentProfile& profile : profiles)
    if (profile.file_path == file)
      return fail(ErrorKind::invalid, "{} holds another sub-agent: {}", to_utf8(file), profile.name);
  return file;
}

/// Writes a kind's file, unless it is a link by which a project would reach something else.
Result<> write_profile(const ProfilePlaces& places, std::string_view scope, const std::string& file,
                       std::string_view text) {
  // `changeable_folder` has checked the folder, but a single file in it may still be a link that
  // leads out. The user's own folder has no such limit.
  if (scope == "project" &&
      !path_is_within(absolute_normalized_path(file), absolute_normalized_path(places.project)))
    return fail(ErrorKind::invalid, "Agent profile file is outside the project root");
  return write_file(file, text);
}

/// The text with its kind switched on or off; all else stays to the letter.
std::string switch_text(const std::string& text, bool enabled) {
  std::vector<std::string> lines;
  for (std::string_view line : split(text, '\n')) {
    if (line.ends_with('\r')) line.remove_suffix(1);
    lines.emplace_back(line);
  }
  const auto is_fence = [](const std::string& line) { return trim(line) == "---"; };
  // A copy, so that a byte order mark is skipped for the comparison and yet stays in the text that
  // is written back.
  std::string first = lines.front();
  if (first.starts_with(byte_order_mark)) first.erase(0, byte_order_mark.size());
  // Without a first fence, or without a second one below, there is no data to hold the switch, and
  // the text goes back unchanged.
  if (!is_fence(first)) return text;
  const auto begin = lines.begin() + 1;
  const auto end = std::find_if(begin, lines.end(), is_fence);
  if (end == lines.end()) return text;
  // Each `enabled:` line between the fences goes, repeated ones too, so the new one can't
  // contradict an old one. `remove_if` only moves the kept lines forward; the `erase` after it
  // cuts the rest and returns the place of the closing fence, where the new line goes in.
  const auto kept =
      std::remove_if(begin, end, [](const std::string& line) { return trim(line).starts_with("enabled:"); });
  const auto fence = lines.erase(kept, end);
  // A kind is enabled by default, so switching on needs no line. Off and on again therefore leaves
  // a text without `enabled:`, even if it said `enabled: true` before.
  if (!enabled) lines.insert(fence, "enabled: false");
  std::string changed = join(lines, "\n");
  if (!changed.ends_with('\n')) changed += '\n';
  return changed;
}

// These kinds have no file; the switch is a name in the settings. The kind was built before the
// settings changed, so `enabled` is set by hand for the answer.
Result<SubagentProfile> switch_builtin(const ProfilePlaces& places, std::string_view name, bool enabled) {
  for (SubagentProfile& profile : builtin_profiles(places.paths)) {
    if (!equals_ignoring_ascii_case(profile.name, name)) continue;
    TRY(set_builtin_profile_disabled(places.paths, profile.name, !enabled));
    profile.enabled = enabled;
    return std::move(profile);
  }
  return fail(ErrorKind::not_found, "Agent profile not found");
}

}  // namespace

// The order of adding matters, because the sort is stable: with equal display names the order
// stays builtin, global, workspace, project. Otherwise the display name alone decides. A project's
// `explore` shown as "A custom one" comes before the built-in "Explore", and so a lookup of
// `explore` finds the project's.
std::vector<SubagentProfile> list_agent_profiles(const ProfilePlaces& places, ProjectProfiles project) {
  std::vector<SubagentProfile> profiles = builtin_profiles(places.paths);
  const auto add = [&](const std::string& folder, std::string_view scope) {
    std::ranges::move(read_profiles(folder, scope), std::back_inserter(profiles));
  };
  add(join_path(places.paths.agent_dir, "agents"), "global");
  if (project == ProjectProfiles::included) {
    add(join_path(places.project, ".agents/agents"), "workspace");
    add(join_path(places.project, ".nimbo/agents"), "project");
  }
  std::ranges::stable_sort(profiles, {},
                           [](const SubagentProfile& profile) { return to_lower(profile.display_name); });
  return profiles;
}

namespace {

/// A project has its say once it is trusted.
std::vector<SubagentProfile> list_known_profiles(const ProfilePlaces& places) {
  const bool trusted = load_trust(places.paths, places.project).trusted;
  return list_agent_profiles(places, trusted ? ProjectProfiles::included : ProjectProfiles::left_out);
}

}  // namespace

// An absent list of extensions and an empty one both pass, and so does Code mode `inherit`.
// `resolve_subagent_profile` doesn't call this, so a kind from there may still be one that would
// be refused.
Result<> check_profile(const SubagentProfile& profile) {
  if (profile.load_extensions || !profile.extensions.value_or(std::vector<std::string>()).empty())
    return fail(
        "This subagent profile loads nimbo extensions, which the QuickNimbo engine does not run. Switch the "
        "session to the standard NIMBO engine or turn extensions off for the profile.");
  if (profile.codemode == "on")
    return fail(
        "This subagent profile enables Code mode, which the QuickNimbo engine does not provide. Switch the "
        "session to the standard NIMBO engine or turn Code mode off for the profile.");
  return {};
}

// The name is noted before the other two tests, so a kind that is off or can't run still hides
// later ones of its name. Tested the other way round, this would offer a kind while
// `resolve_subagent_profile` answers with the hidden one.
std::vector<SubagentProfile> list_offered_profiles(const ProfilePlaces& places) {
  std::vector<SubagentProfile> offered;
  std::set<std::string> names;
  for (SubagentProfile& profile : list_known_profiles(places))
    if (names.insert(to_lower_ascii(profile.name)).second && profile.enabled && check_profile(profile))
      offered.push_back(std::move(profile));
  return offered;
}

Result<SubagentProfile> resolve_subagent_profile(const ProfilePlaces& places, std::string_view name) {
  name = trim(name);
  if (name.empty()) name = usual_profile;
  for (SubagentProfile& profile : list_known_profiles(places))
    if (equals_ignoring_ascii_case(profile.name, name)) return std::move(profile);
  return fail(ErrorKind::not_found, "Agent profile not found: {}", name);
}

// The new text is made from the request and the data held so far, which is how keys that only
// other programs know live on. `previous` stays empty for a new file.
Result<SubagentProfile> save_agent_profile(const ProfilePlaces& places, std::string_view scope,
                                           const Json& profile) {
  const ProfileRequest request = TRY(check_profile_request(profile));
  const std::string folder = TRY(changeable_folder(places, scope));
  const std::string file = TRY(file_of(folder, scope, request.name));
  // Somebody may have written it by hand, with a slip in its first lines.
  if (exists(file) && !read_agent_profile(file, scope))
    return fail(ErrorKind::invalid, "{} is there already, and can't be read as a sub-agent", to_utf8(file));
  JsonObject previous;
  const auto before = read_file(file);
  if (before)
    if (const auto held = parse_frontmatter(*before); held && held->data.is_object())
      previous = held->data.get_object();
  // Reading back is the real test of the write. If it fails, the old text is put back, or the file
  // is removed when there was none to read before.
  TRY(write_profile(places, scope, file, render_profile_file(request, previous)));
  if (auto saved = read_agent_profile(file, scope)) return *std::move(saved);
  // Such as one that is too long to be read.
  (void)(before ? write_file(file, *before) : remove_file(file));
  return fail("Could not read the saved agent profile");
}

// `file_of` comes first here too, so a name whose would-be file holds another kind gives an error
// and deletes nothing.
Result<> delete_agent_profile(const ProfilePlaces& places, std::string_view scope, std::string_view name) {
  name = trim(name);
  TRY(check_agent_name(name));
  const std::string folder = TRY(changeable_folder(places, scope));
  const std::string file = TRY(file_of(folder, scope, name));
  return link_info(file) ? remove_file(file) : Result<>();
}

Result<SubagentProfile> set_agent_profile_enabled(const ProfilePlaces& places, std::string_view scope,
                                                  std::string_view name, bool enabled) {
  name = trim(name);
  if (name.empty()) return fail(ErrorKind::invalid, "name required");
  // This must come before `changeable_folder`, which refuses every scope but global and project.
  if (scope == "builtin") return switch_builtin(places, name, enabled);
  TRY(check_agent_name(name));
  const std::string folder = TRY(changeable_folder(places, scope));
  const std::string file = TRY(file_of(folder, scope, name));
  // `file_of` also answers with a path where a file would go, so a kind that doesn't exist is
  // first noticed here.
  const auto text = read_file(file);
  if (!text) return fail(ErrorKind::not_found, "Agent profile not found");
  TRY(write_profile(places, scope, file, switch_text(*text, enabled)));
  auto changed = read_agent_profile(file, scope);
  if (!changed) return fail("Could not read the agent profile");
  return *std::move(changed);
}

}  // namespace corvid
