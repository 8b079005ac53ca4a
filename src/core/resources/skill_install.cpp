#include "core/resources/skill_install.h"

#include <algorithm>

#include "base/text.h"
#include "base/turns.h"
#include "core/git/clone.h"
#include "core/resources/services.h"
#include "core/resources/skill_switch.h"
#include "core/settings/json_file.h"
#include "harness/frontmatter.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {
namespace {

constexpr size_t deepest_folder = 6;
constexpr size_t most_skills = 200;

/// Whether a skill can lie in a folder of that name, and is found there.
bool is_folder_name(std::string_view name) {
  return !name.empty() && name.size() <= 255 && !name.starts_with('.') &&
         name.find_first_of(std::string_view("/\\:\0", 4)) == std::string_view::npos;
}

/// A skill at the top of a repository is called after its folder, unless it says otherwise.
std::string repository_name(const std::string& source) {
  const std::string short_source = short_skill_source(source);
  const std::string name = short_source.substr(short_source.find_last_of("/:") + 1);
  return is_folder_name(name) ? name : "skill";
}

std::string below(const std::string& folder, const std::string& place) {
  return place.empty() ? folder : join_path(folder, place);
}

/// Folders with a SKILL.md, in the order of their paths. Links aren't followed.
void add_skill_folders(const std::string& root, const std::string& place, size_t depth,
                       std::vector<std::string>& found) {
  auto entries = list_folder(below(root, place)).value_or(std::vector<FolderEntry>());
  std::ranges::sort(entries, {}, &FolderEntry::name);
  if (std::ranges::any_of(entries, [](const FolderEntry& entry) {
        return entry.kind == FileKind::file && entry.name == "SKILL.md";
      }))
    found.push_back(place);
  if (depth == deepest_folder) return;
  for (const FolderEntry& entry : entries)
    if (entry.kind == FileKind::folder && entry.name != ".git" && found.size() < most_skills)
      add_skill_folders(root, place.empty() ? entry.name : place + '/' + entry.name, depth + 1, found);
}

/// Takes away what isn't part of a skill: links, which may lead anywhere, and git's own folder.
Result<> keep_files_only(const std::string& folder) {
  const auto entries = TRY(list_folder(folder));
  for (const FolderEntry& entry : entries) {
    const std::string path = join_path(folder, entry.name);
    if (entry.name == ".git")
      TRY(remove_tree(path));
    else if (entry.kind == FileKind::folder)
      TRY(keep_files_only(path));
    else if (entry.kind != FileKind::file)
      TRY(remove_file(path));
  }
  return {};
}

/// The entries of a lock file, which is begun if need be.
JsonObject& skills_of(JsonObject& lock) {
  if (lock.empty()) lock["version"] = 1;
  Json& skills = lock["skills"];
  if (!skills.is_object()) skills = JsonObject();
  return skills.get_object();
}

/// What a SKILL.md may have said before somebody used our switch, which writes its lines anew.
std::vector<std::string> texts_before_switch(const std::string& text) {
  std::vector<std::string> texts;
  const auto add = [&](std::string lines) {
    texts.push_back(replace_all(lines, "\n", "\r\n"));
    texts.push_back(lines);
    if (!lines.empty()) lines.pop_back();
    texts.push_back(std::move(lines));
  };
  const std::string off = set_only_by_user(text, false), on = set_only_by_user(text, true);
  add(off);
  if (on == off) return texts;
  // The switch has a line of its own, which may have stood anywhere in front of the place that it has now.
  const size_t place = std::ranges::mismatch(on, off).in1 - on.begin();
  const std::string line = on.substr(place, on.size() - off.size());
  for (size_t at = off.find('\n') + 1; at <= place; at = off.find('\n', at) + 1)
    for (const std::string& before : {line, replace_all(line, "true", "false")})
      add(off.substr(0, at) + before + off.substr(at));
  return texts;
}

/// Whether a skill's folder holds other than what was installed.
bool was_changed(const std::string& folder, const std::string& installed_hash) {
  if (hash_skill_folder(folder) == installed_hash) return false;
  const std::string text = read_file(join_path(folder, "SKILL.md")).value_or("");
  return std::ranges::none_of(texts_before_switch(text), [&](const std::string& before) {
    return hash_skill_folder(folder, before) == installed_hash;
  });
}

/// Gives a folder the first free name of ".review-old", ".review-old-2" and so on, beside `place`.
Result<std::string> move_beside(const std::string& folder, const std::string& place) {
  for (int number = 1;; ++number) {
    std::string path = join_path(parent_path(place), fmt::format(".{}-old", file_name(place)));
    if (number > 1) path += fmt::format("-{}", number);
    const auto moved = rename_to_free_name(folder, path);
    if (moved) return path;
    if (moved.error().kind != ErrorKind::exists) return std::unexpected(moved.error());
  }
}

/// One skill's folder and its entry, which change together.
class Installation {
 public:
  /// `former_name` is what its author called it when it was installed; it may be the same, or empty.
  Installation(const SkillPlace& place, const std::string& name, const SkillLockEntry& entry,
               const std::string& former_name)
      : lock_file_(place.lock_file()),
        name_(name),
        entry_(to_json(entry)),
        folder_(join_path(place.skills_folder(), name)) {
    if (former_name == name || !is_folder_name(former_name)) return;
    const std::string former = join_path(place.skills_folder(), former_name);
    if (const auto info = link_info(former); info && info->kind == FileKind::folder) former_ = former;
  }

  const std::string& folder() const { return folder_; }
  /// Where it lies until now, if it does.
  const std::string& old_folder() const { return former_ ? *former_ : folder_; }

  /// Gives the path of the old folder when that is kept.
  Result<std::optional<std::string>> take(const std::string& ready) {
    auto kept = TRY(put_in_place(ready));
    if (!former_) return kept;
    auto former = TRY(retire_former());
    return former ? former : kept;
  }

 private:
  Result<std::optional<std::string>> put_in_place(const std::string& ready) {
    const bool is_new = !link_info(folder_);
    std::string old_hash;
    TRY(change_json_file(lock_file_, [&](JsonObject& lock) -> Result<> {
      JsonObject& skills = skills_of(lock);
      if (!is_new && !skills.contains(name_))
        return fail(ErrorKind::exists, "{} was not installed from a repository, and is not replaced",
                    folder_);
      if (!is_new) old_hash = text_member(skills[name_], "computedHash").value_or("");
      // First of all: a folder without an entry would count as somebody's own if we were killed now.
      if (is_new) skills[name_] = entry_;
      return {};
    }));
    if (is_new) {
      const auto taken = change_places(ready, folder_);
      if (!taken) (void)change_entry(name_, nullptr);
      TRY(taken);
      return std::nullopt;
    }
    if (!was_changed(folder_, old_hash)) {
      TRY(update(ready));
      return std::nullopt;
    }
    // The old one comes to lie where the new one was, and is never where it could be removed.
    const std::string beside = TRY(move_beside(ready, folder_));
    TRY(update(beside));
    return beside;
  }

  Result<std::optional<std::string>> retire_former() {
    const std::string name = file_name(*former_);
    JsonObject lock = TRY(change_json_file(lock_file_, [](JsonObject&) { return Result<>(); }));
    std::optional<std::string> kept;
    if (was_changed(*former_, text_member(skills_of(lock)[name], "computedHash").value_or("")))
      kept = TRY(move_beside(*former_, folder_));
    else
      TRY(remove_tree(*former_));
    TRY(change_entry(name, nullptr));  // last of all, as above
    return kept;
  }

  Result<> update(const std::string& ready) {
    TRY(change_places(ready, folder_));
    auto changed = change_entry(name_, &entry_);
    if (!changed) (void)change_places(ready, folder_);
    return changed;
  }

  Result<> change_entry(const std::string& name, const Json* entry) {
    TRY(change_json_file(lock_file_, [&](JsonObject& lock) -> Result<> {
      if (entry)
        skills_of(lock)[name] = *entry;
      else
        skills_of(lock).erase(name);
      return {};
    }));
    return {};
  }

  const std::string lock_file_;
  const std::string name_;
  const Json entry_;
  const std::string folder_;
  std::optional<std::string> former_;  // the folder of its former name
};

/// Where in its repository a skill lies that is installed already. Lists show sources in short: it gets the
/// whole one.
std::optional<std::string> recall(SkillPackage& wanted, const SkillPlace& place) {
  const auto known = SkillLock(place).find(wanted.name);
  if (!known || known->source != wanted.source) return std::nullopt;
  wanted.source = known->address;
  return known->skill_path ? std::optional(known->folder()) : std::nullopt;
}

/// Somebody may have another skill that is called as the author calls this one now.
Result<> expect_no_other(const SkillPlace& place, const std::string& former_name, const std::string& name) {
  const SkillLock lock(place);
  const auto known = lock.find(former_name), other = lock.find(name);
  if (!known || !other || (known->source == other->source && known->folder() == other->folder())) return {};
  return fail(ErrorKind::exists, "{} is called {} now, and another skill has that name", former_name, name);
}

/// All who install into one folder, one after the other.
Turns& turns() {
  static Turns turns;
  return turns;
}

SkillOrigin origin_of(const SkillLockEntry& entry, const std::string& name, const SkillPlace& place) {
  return {
      .package = fmt::format("{}@{}", entry.source, name),
      .scope = place.scope,
      .source = entry.source,
      .source_type = "github",
      .page = fmt::format("{}/{}/{}", skills_service_address(), entry.source, name),
      .skill_path = entry.skill_path,
      .revision = "HEAD",
      .version_hash = place.in_project() ? entry.computed_hash : entry.folder_hash,
      .can_check = true,
  };
}

}  // namespace

SkillPackage parse_skill_package(std::string_view text) {
  // The "@" of an address stands further in front: git@host:owner/repository
  const size_t separator = text.find_last_of("/:");
  const size_t at = text.find('@', separator == std::string_view::npos ? 1 : separator + 1);
  if (at == std::string_view::npos) return {.source = std::string(text)};
  return {.source = std::string(text.substr(0, at)), .name = std::string(text.substr(at + 1))};
}

Result<SkillRepository> SkillRepository::fetch(const std::string& source, const std::string& parent,
                                               const CancelToken& cancel) {
  StagingFolder staging = TRY(StagingFolder::make(parent));
  std::string path = staging / repository_name(source);
  const std::string address =
      is_address(source) || source.starts_with('-') ? source : git_host_address() + '/' + source + ".git";
  TRY(clone_repository({.address = address}, path, cancel));
  return SkillRepository(std::move(staging), std::move(path));
}

std::string SkillRepository::path_of(const std::string& folder) const {
  return below(path_, folder);
}

Result<SkillRepository::Found> SkillRepository::find(std::string_view name,
                                                     const std::optional<std::string>& known_folder) const {
  std::vector<std::string> folders;
  add_skill_folders(path_, "", 0, folders);
  std::optional<Found> renamed;  // unless the one that we know has only moved, and left its folder to another
  for (const std::string& folder : folders) {
    const std::string path = join_path(path_of(folder), "SKILL.md");
    const auto text = read_file(path);
    if (!text || !is_utf8(*text)) break;
    const auto file = parse_frontmatter(*text);
    Found found{.name = skill_name(file ? file->data : Json(), path), .folder = folder};
    if (name.empty() || equals_ignoring_ascii_case(found.name, name)) return found;
    const bool is_called_so = equals_ignoring_ascii_case(file_name(path_of(folder)), name);
    if (is_called_so && !known_folder) return found;
    if (folder == known_folder || (is_called_so && !renamed)) renamed = std::move(found);
  }
  if (renamed) return *std::move(renamed);
  return fail(ErrorKind::not_found, "No SKILL.md found in the package");
}

Result<SkillRepository::Version> SkillRepository::version(const std::string& folder,
                                                          const CancelToken& cancel) const {
  Version version;
  version.folder_hash = TRY(cloned_tree_id(path_, folder, cancel));
  version.computed_hash = TRY(hash_skill_folder(path_of(folder)));
  return version;
}

Result<SkillRecord> install_skill(std::string_view package, const SkillPlace& place,
                                  const CancelToken& cancel) {
  SkillPackage wanted = parse_skill_package(package);
  const std::optional<std::string> known_folder = recall(wanted, place);
  // Whether it can be changed shows before anything is fetched.
  TRY(change_json_file(place.lock_file(), [](JsonObject&) { return Result<>(); }));
  const SkillRepository repository =
      TRY(SkillRepository::fetch(wanted.source, place.skills_folder(), cancel));
  const auto found = TRY(repository.find(wanted.name, known_folder));
  if (!is_folder_name(found.name))
    return fail(ErrorKind::invalid, "\"{}\" can't be the name of a skill's folder", found.name);
  auto version = TRY(repository.version(found.folder, cancel));
  const std::string ready = repository.path_of(found.folder);
  TRY(keep_files_only(ready));

  const auto turn = turns().take(place.skills_folder(), cancel);
  if (!turn) return fail_cancelled();
  const SkillLockEntry entry{.source = wanted.source,
                             .skill_path = found.folder,
                             .folder_hash = std::move(version.folder_hash),
                             .computed_hash = std::move(version.computed_hash)};
  const std::string former_name = known_folder == found.folder ? wanted.name : "";
  TRY(expect_no_other(place, former_name, found.name));
  Installation installation(place, found.name, entry, former_name);
  const std::string old_file = join_path(installation.old_folder(), "SKILL.md");
  const std::string new_file = join_path(ready, "SKILL.md");
  if (is_only_by_user(old_file)) TRY(switch_skill(new_file, /*only_by_user=*/true));
  const bool only_by_user = is_only_by_user(new_file);
  const auto kept = TRY(installation.take(ready));

  return SkillRecord{
      .name = found.name,
      .file_path = to_utf8(join_path(installation.folder(), "SKILL.md")),
      .base_dir = to_utf8(installation.folder()),
      .only_by_user = only_by_user,
      .source_info = {{"scope", place.scope}},
      .install = origin_of(entry, found.name, place),
      .kept = kept,
  };
}

}  // namespace corvid
