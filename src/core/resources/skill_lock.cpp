/*
 * Reads the lock files that say where skills came from, and hashes skill folders so that changes
 * can be noticed. SkillPlace chooses the file by scope; SkillLock parses it once when built and
 * indexes its entries by lower-case name. After that, find turns one raw entry into a SkillOrigin
 * per call, shortening the source so that several spellings of a repository become one. Hashing
 * needs no lock, just a folder.
 */
#include "core/resources/skill_lock.h"

#include <algorithm>

#include "base/sha256.h"
#include "base/text.h"
#include "core/resources/services.h"
#include "core/settings/json_file.h"
#include "core/settings/project_file.h"
#include "http/url.h"
#include "os/env_text.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {

constexpr Field skill_origin_fields[]{
    field<&SkillOrigin::package>("package"),
    field<&SkillOrigin::scope>("scope"),
    field<&SkillOrigin::source>("source"),
    field<&SkillOrigin::source_type>("sourceType"),
    field<&SkillOrigin::page>("skillsShUrl"),
    field<&SkillOrigin::skill_path>("skillPath", Presence::or_null),
    field<&SkillOrigin::revision>("ref", Presence::or_null),
    field<&SkillOrigin::version_hash>("versionHash", Presence::or_null),
    field<&SkillOrigin::can_check>("canCheckForUpdates"),
};
constexpr FieldList SkillOrigin::fields = skill_origin_fields;

// Source type and revision are constants here, and both hashes are written side by side. Thus one
// shape serves both readings in SkillLock::find, which takes computedHash in a project and
// skillFolderHash elsewhere.
constexpr Field skill_lock_entry_fields[]{
    field<&SkillLockEntry::source>("source"),
    constant_field("sourceType", "github"),
    field<&SkillLockEntry::skill_path>("skillPath"),
    constant_field("ref", "HEAD"),
    field<&SkillLockEntry::folder_hash>("skillFolderHash"),
    field<&SkillLockEntry::computed_hash>("computedHash"),
};
constexpr FieldList SkillLockEntry::fields = skill_lock_entry_fields;

namespace {

std::string shared_folder() {
  return join_path(home_dir().value_or(""), ".agents");
}

// An empty prefix would match forever without shortening the text, hence the check. cut_all has
// none, so its ending must not be empty.
void skip_all(std::string_view& text, std::string_view prefix) {
  while (!prefix.empty() && skip_prefix(text, prefix)) {
  }
}
void cut_all(std::string_view& text, std::string_view ending) {
  while (text.ends_with(ending)) text.remove_suffix(ending.size());
}

// Walks down recursively and collects paths relative to `folder`, joined with '/'; `place` is ""
// at the top. One unreadable folder fails the whole walk, so a hash never covers just a part.
Result<> list_files(const std::string& folder, const std::string& place, std::vector<std::string>& files) {
  const auto entries = TRY(list_folder(join_path(folder, place)));
  for (const FolderEntry& entry : entries) {
    if (entry.name == ".git") continue;
    const std::string path = place.empty() ? entry.name : place + '/' + entry.name;
    if (entry.kind == FileKind::folder)
      TRY(list_files(folder, path, files));
    else if (entry.kind == FileKind::file)
      files.push_back(path);
  }
  return {};
}

}  // namespace

std::string SkillOrigin::folder() const {
  const std::string path = replace_all(skill_path.value_or(""), "\\", "/");
  std::string_view folder = path;
  // Drops the 8 characters of "SKILL.md" and leaves the slash to the loop: "skills\a\SKILL.md"
  // becomes "skills/a/" and then "skills/a", while a bare "SKILL.md" becomes "".
  if (folder == "SKILL.md" || folder.ends_with("/SKILL.md")) folder.remove_suffix(8);
  while (folder.ends_with('/')) folder.remove_suffix(1);
  return std::string(folder);
}

std::string SkillPlace::lock_file() const {
  if (in_project()) return join_path(project, "skills-lock.json");
  // An empty variable counts as unset, and then the file lies in the shared folder itself.
  const auto state_folder = env_text("XDG_STATE_HOME");
  const std::string folder =
      state_folder && !state_folder->empty() ? join_path(*state_folder, "skills") : shared_folder();
  return join_path(folder, ".skill-lock.json");
}

std::string SkillPlace::skills_folder() const {
  return join_path(in_project() ? join_path(project, ".agents") : shared_folder(), "skills");
}

// place_ has to be declared before document_, whose initializer already asks it for the path. The
// index holds pointers into document_, so that must not change afterwards.
SkillLock::SkillLock(SkillPlace place)
    : place_(std::move(place)),
      document_((place_.in_project() ? read_project_json_file(place_.lock_file())
                                     : read_json_object_file(place_.lock_file()))
                    .value_or(Json())) {
  // A failed read left a null document, which ends here with an empty index.
  const Json& skills = member_or_null(document_, "skills");
  if (!skills.is_object()) return;
  // emplace keeps the first of two names that differ only in case.
  for (const auto& [name, entry] : skills.get_object()) entries_.emplace(to_lower_ascii(name), &entry);
}

std::optional<SkillOrigin> SkillLock::find(std::string_view name) const {
  const auto found = entries_.find(to_lower_ascii(name));
  if (found == entries_.end()) return std::nullopt;
  const Json& entry = *found->second;
  const auto given = string_member(entry, "source");
  if (!given) return std::nullopt;
  const std::string source = short_skill_source(*given);
  SkillOrigin origin{
      .package = fmt::format("{}@{}", source, name),
      .scope = place_.scope,
      .source = source,
      .source_type = text_member(entry, "sourceType").value_or("github"),
      .page = fmt::format("{}/{}/{}", skills_service_address(), source, name),
      .skill_path = text_member(entry, "skillPath"),
      .revision = text_member(entry, "ref"),
      .version_hash = text_member(entry, place_.in_project() ? "computedHash" : "skillFolderHash"),
      .address = std::string(*given),
  };
  // Without a path there is nowhere to look, and without a hash nothing to compare with.
  origin.can_check = origin.skill_path && origin.version_hash;
  return origin;
}

std::string short_skill_source(std::string_view source) {
  skip_all(source, "git+");
  const std::string host = git_host_address();
  skip_all(source, host + '/');
  if (const auto url = http::parse_url(host)) skip_all(source, fmt::format("git@{}:", url->host));
  cut_all(source, ".git");
  cut_all(source, "/");
  return std::string(source);
}

bool is_address(std::string_view source) {
  return source.contains(':') || source.starts_with('/') || source.ends_with(".git");
}

Result<std::string> hash_skill_folder(const std::string& folder,
                                      const std::optional<std::string>& skill_text) {
  std::vector<std::string> files;
  TRY(list_files(folder, "", files));
  // Files are told apart by the names that others compute the hash with, too.
  const auto shown = [](const std::string& file) { return replace_all(to_utf8(file), "\\", "/"); };
  // Folder listings have no order to rely on, so sorting makes the hash repeatable.
  std::ranges::sort(files, {}, shown);
  Sha256 hash;
  for (const std::string& file : files) {
    // Only the SKILL.md at the top is replaced; one in a subfolder has a longer path. If the top
    // has none, skill_text goes unused.
    const std::string content =
        skill_text && file == "SKILL.md" ? *skill_text : TRY(read_file(join_path(folder, file)));
    hash.add(shown(file));
    // Zero bytes end both name and content, so that "ab" with "c" hashes differently from "a" with
    // "bc". The length is given because a plain "\0" would make an empty view.
    hash.add(std::string_view("\0", 1));
    hash.add(content);
    hash.add(std::string_view("\0", 1));
  }
  return hash.finish_hex();
}

}  // namespace corvid
