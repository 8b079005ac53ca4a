/*
 * Walks through folders and gathers the files that count as skills, extensions, prompts or themes.
 * A walk begins at a place from `find_start` and goes down depth first, with `Search` holding what
 * its folders share: the places entered, the ignore rules read so far and the files found. The
 * path by which a file was found serves the ignore rules and the result, while its place tells
 * whether a folder has been entered before. Skills have a walk of their own, since a SKILL.md
 * claims its whole folder.
 */
#include "core/resources/files.h"

#include <algorithm>
#include <set>

#include "base/text.h"
#include "core/resources/ignore_rules.h"
#include "core/settings/json_file.h"
#include "core/settings/project_file.h"
#include "os/file.h"
#include "os/path.h"
#include "os/remote_disks.h"

namespace corvid {
namespace {

/// For one search. A link in somebody's project may lead through the whole machine.
constexpr size_t most_folders = 5000;

// `name` is that of the entry itself, but `is_folder` speaks of what a link leads to.
struct Entry {
  std::string name;
  ResourceFile file;
  bool is_folder;
};

// A folder that can't be listed counts as empty, so the rest of the search goes on.
std::vector<FolderEntry> list_or_nothing(const std::string& folder) {
  return list_folder(folder).value_or(std::vector<FolderEntry>());
}

ResourceFile find_place(std::string path) {
  std::string place = absolute_normalized_path(path);
  return {std::move(path), std::move(place)};
}

/// What links lead to stands for them.
std::vector<Entry> visible_entries(const ResourceFile& folder, std::vector<FolderEntry> listed,
                                   const RemoteDisks& disks) {
  std::vector<Entry> entries;
  for (auto& entry : listed) {
    if (entry.name.starts_with('.') || entry.name == "node_modules") continue;
    // Asked before `file_info` follows a link, which could otherwise get stuck on a disk that
    // doesn't answer.
    if (!disks.answer(folder.place, entry)) continue;
    std::string path = join_path(folder.path, entry.name);
    const bool is_link = entry.kind == FileKind::link;
    // The listing already tells the kind of everything but links. A link to nowhere yields an
    // error here and is left out, as is whatever is neither file nor folder.
    const auto target = is_link ? file_info(path) : Result<FileInfo>({.kind = entry.kind});
    if (!target || (target->kind != FileKind::file && target->kind != FileKind::folder)) continue;
    // The folder's place is free of links already, so for a plain entry it is enough to append the
    // name.
    ResourceFile file = is_link ? find_place(std::move(path))
                                : ResourceFile{std::move(path), join_path(folder.place, entry.name)};
    entries.push_back({std::move(entry.name), std::move(file), target->kind == FileKind::folder});
  }
  // File systems list in an order of their own; sorting makes the result repeatable.
  std::ranges::sort(entries, {}, &Entry::name);
  return entries;
}

// Upper and lower case are alike here: "Note.MD" is a prompt. For skills this is asked of files
// named directly as locations, while `add_skills` judges those in folders.
bool has_kind(std::string_view path, ResourceKind kind) {
  const std::string name = to_lower_ascii(path);
  switch (kind) {
    case ResourceKind::extensions:
      return name.ends_with(".ts") || name.ends_with(".js");
    case ResourceKind::themes:
      return name.ends_with(".json");
    case ResourceKind::skills:
    case ResourceKind::prompts:
      return name.ends_with(".md");
  }
  return false;
}

/// One search through folders.
class Search {
 public:
  explicit Search(const CancelToken& cancel) : cancel_(cancel) {}

  /// Where a search can begin: nothing on a disk that doesn't answer.
  std::optional<ResourceFile> find_start(const std::string& path) const {
    if (!disks_.answer(path, cancel_)) return std::nullopt;
    return find_place(path);
  }

  void add_skills(const ResourceFile& folder, PlainSkills plain, bool at_top = true) {
    if (!enter(folder)) return;
    std::vector<FolderEntry> listed = list_or_nothing(folder.path);
    // Looked up in the raw listing, because `visible_entries` drops names that begin with a dot.
    // The rules must be in place before any entry of this folder is judged, and they stay for the
    // folders below.
    for (const char* name : {".gitignore", ".ignore", ".fdignore"}) {
      if (std::ranges::find(listed, name, &FolderEntry::name) == listed.end()) continue;
      if (const auto lines = read_project_file(join_path(folder.path, name)); lines && is_utf8(*lines))
        ignored_.add(folder.path, *lines);
    }
    const auto entries = visible_entries(folder, std::move(listed), disks_);
    const auto skill = std::ranges::find(entries, "SKILL.md", &Entry::name);
    // A folder with a SKILL.md is one skill, so nothing beside or below it is searched. When that
    // file is ignored, the folder is searched like any other.
    if (skill != entries.end() && !skill->is_folder && !ignored_.ignores(skill->file.path, false)) {
      found.push_back(skill->file);
      return;
    }
    for (const Entry& entry : entries) {
      if (ignored_.ignores(entry.file.path, entry.is_folder)) continue;
      // With `PlainSkills::at_top`, "top.md" in the starting folder counts and "b/plain.md"
      // doesn't; with `below_top` it is the other way round. `at_top` is true for the starting
      // folder alone.
      if (entry.is_folder)
        add_skills(entry.file, plain, false);
      else if (entry.name.ends_with(".md") && at_top == (plain == PlainSkills::at_top))
        found.push_back(entry.file);
    }
  }

  void add_files(const ResourceFile& folder, ResourceKind kind) {
    if (!enter(folder)) return;
    // A folder that names its starting files or has an index is a single extension: its other
    // scripts are parts of it and must not be listed.
    if (kind == ResourceKind::extensions && add_package(folder.path)) return;
    for (const Entry& entry : visible_entries(folder, list_or_nothing(folder.path), disks_)) {
      if (entry.is_folder)
        add_files(entry.file, kind);
      else if (has_kind(entry.name, kind))
        found.push_back(entry.file);
    }
  }

  std::vector<ResourceFile> found;

 private:
  bool enter(const ResourceFile& folder) {
    // The insertion comes last, so that a refused folder isn't recorded. It fails for a known
    // place, which ends loops made by links; the 5001st place is refused as well.
    return !cancel_.cancelled() && entered_.size() < most_folders && entered_.insert(folder.place).second;
  }

  /// An extension of several files names those to start from, or has an index.
  bool add_package(const std::string& folder) {
    // `found` may hold files from earlier folders, so growth beyond this size is what shows
    // success. The manifest goes first, then index.ts, then index.js; if all the files it names
    // are missing, an index still counts.
    const size_t before = found.size();
    for (auto& path : manifest_files(folder, ResourceKind::extensions).value_or(std::vector<std::string>()))
      if (exists(path)) found.push_back(find_place(std::move(path)));
    for (const char* index : {"index.ts", "index.js"})
      if (std::string path = join_path(folder, index); found.size() == before && is_file(path))
        found.push_back(find_place(std::move(path)));
    return found.size() > before;
  }

  const CancelToken cancel_;
  const RemoteDisks disks_;
  std::set<std::string> entered_;
  IgnoreRules ignored_;
};

}  // namespace

std::vector<ResourceFile> find_skill_files(const std::string& folder, PlainSkills plain,
                                           const CancelToken& cancel) {
  Search search(cancel);
  if (const auto start = search.find_start(folder)) search.add_skills(*start, plain);
  return std::move(search.found);
}

std::vector<ResourceFile> find_resource_files(ResourceKind kind, const std::vector<std::string>& locations,
                                              const CancelToken& cancel) {
  // The locations share this search with its entered folders and its limit, except that each
  // folder of skills gets a search of its own. A location that doesn't exist needs no check, as
  // its listing is empty.
  Search search(cancel);
  for (const std::string& location : locations) {
    const auto file = search.find_start(normalize_path_lexically(location));
    if (!file) continue;
    if (is_file(file->path) && has_kind(file->path, kind))
      search.found.push_back(*file);
    else if (kind == ResourceKind::skills)  // which plain files count depends on where a search begins
      std::ranges::move(find_skill_files(file->path, PlainSkills::at_top, cancel),
                        std::back_inserter(search.found));
    else
      search.add_files(*file, kind);
  }
  return std::move(search.found);
}

// The listed names come back joined to the folder, "main.js" in "ext/three" as
// "ext/three/main.js". Whether they exist is left to the caller.
std::optional<std::vector<std::string>> manifest_files(const std::string& folder, ResourceKind kind) {
  const auto manifest = read_project_json_file(join_path(folder, "package.json"));
  const Json* lists = manifest ? find_member(*manifest, "nimbo") : nullptr;
  auto files = text_elements(lists ? find_member(*lists, enum_text(kind)) : nullptr);
  if (files)
    for (std::string& file : *files) file = join_path(folder, file);
  return files;
}

}  // namespace corvid
