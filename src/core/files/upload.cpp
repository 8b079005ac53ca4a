/*
 * Checks the relative paths of an upload, tells what they would meet in the target folder, and
 * writes one file at a time. The path checks work on the text alone; the queries for conflicts and
 * missing folders only look at the disk. The writer repeats the path checks for its own path and
 * looks at the disk afresh, so it doesn't depend on an earlier query. Links count as neither files
 * nor folders throughout.
 */
#include "core/files/upload.h"

#include <set>

#include "base/text.h"
#include "core/files/rules.h"
#include "os/file.h"
#include "os/path.h"
#include "tools/file_mutation_queue.h"

namespace corvid {

constexpr Field upload_conflicts_fields[]{field<&UploadConflicts::conflicts>("conflicts"),
                                          field<&UploadConflicts::non_replaceable>("nonReplaceable")};
constexpr FieldList UploadConflicts::fields = upload_conflicts_fields;

namespace {

Result<> validate_upload_path(const std::string& path) {
  if (path.starts_with('/') || path.contains('\\')) return fail("Upload paths must be relative: {}", path);
  // Splitting keeps empty names, so "a//b" is refused for the one between its slashes. Every name
  // is checked, so "a/.Git/x" fails at the second.
  for (const std::string_view name : split(path, '/')) {
    if (name.empty() || name == "." || name == ".." || name.contains('\0'))
      return fail("Invalid file name: {} in {}", name.empty() ? "(empty)" : name, path);
    if (is_git_name(name)) return fail("Cannot upload into .git: {}", path);
  }
  return {};
}

// The folders that a path leads through, from the first on.
std::vector<std::string> folders_of(const std::string& path) {
  std::vector<std::string> folders;
  // For "a/b/c" the slashes at 1 and 3 give "a" and "a/b"; the file itself isn't among them.
  for (size_t slash = path.find('/'); slash != path.npos; slash = path.find('/', slash + 1))
    folders.push_back(path.substr(0, slash));
  return folders;
}

bool has_kind(const std::string& path, FileKind kind) {
  const auto info = link_info(path);
  return info && info->kind == kind;
}

}  // namespace

Result<> validate_upload_paths(const std::vector<std::string>& paths) {
  if (paths.empty()) return fail("No files selected");
  std::set<std::string> files, folders;
  for (const std::string& path : paths) {
    TRY(validate_upload_path(path));
    if (!files.insert(path).second) return fail("Duplicate file name in upload: {}", path);
    for (std::string& folder : folders_of(path)) folders.insert(std::move(folder));
  }
  // This needs a second pass: in "docs", "docs/a" the folder docs only becomes known after the
  // file docs has been accepted.
  for (const std::string& path : paths)
    if (folders.contains(path)) return fail("{} is both a file and a folder in the upload", path);
  return {};
}

UploadConflicts check_upload_conflicts(const std::string& folder, const std::vector<std::string>& paths) {
  UploadConflicts found;
  for (const std::string& path : paths) {
    const auto leads_through = [&](const std::string& on_the_way) {
      return has_kind(join_path(folder, on_the_way), FileKind::folder);
    };
    // Where a folder on the way is missing, or a file or link has its place, the path isn't
    // reported here; write_upload_file makes the folder or answers with the error.
    if (!std::ranges::all_of(folders_of(path), leads_through)) continue;
    const auto info = link_info(join_path(folder, path));
    if (!info) continue;
    found.conflicts.push_back(path);
    if (info->kind != FileKind::file) found.non_replaceable.push_back(path);
  }
  return found;
}

std::vector<std::string> missing_folders(const std::string& folder, const std::vector<std::string>& paths) {
  std::set<std::string> missing;
  for (const std::string& path : paths)
    for (const std::string& on_the_way : folders_of(path))
      if (std::string place = join_path(folder, on_the_way); !link_info(place))
        missing.insert(std::move(place));
  // A folder's path is a prefix of those inside it and sorts before them, so reading the set
  // backwards gives "a/b" before "a".
  return {missing.rbegin(), missing.rend()};
}

Result<std::string> write_upload_file(const std::string& folder, const std::string& path,
                                      std::string_view content, Existing existing,
                                      const CancelToken& cancel) {
  TRY(validate_upload_paths({path}));
  for (const std::string& on_the_way : folders_of(path)) {
    const std::string place = join_path(folder, on_the_way);
    if (has_kind(place, FileKind::folder)) continue;
    const auto created = create_folder(place);
    // The disk decides, not the result of the creation: a folder that someone else made in between
    // is as good.
    if (!has_kind(place, FileKind::folder))
      return created || created.error().kind == ErrorKind::exists ? fail("{} is not a folder", on_the_way)
                                                                  : std::unexpected(created.error());
  }
  std::string target = join_path(folder, path);
  if (existing == Existing::kept) {
    TRY(write_new_file_synced(target, content));
    return target;
  }
  const FileInfo info = TRY(link_info(target));
  if (info.kind != FileKind::file) return fail("Cannot replace a directory or symbolic link");
  // Held until the function returns, so the turn covers the whole replacement.
  const auto turn = take_file_turn(target, cancel);
  if (!turn) return fail(turn.error().kind, "{}", turn.error().message);
  TRY(replace_file(target, content, {.temporary = ".nimbo-upload-"}, cancel));
  return target;
}

}  // namespace corvid
