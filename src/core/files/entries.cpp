/*
 * Changes entries on the disk, after checks that refuse whatever would touch a repository's .git
 * or take a place that is in use. Each operation checks first and changes the disk in its last
 * step, so a refused one leaves everything as it was. Failures come back as results: a taken name
 * gets a text of its own, other errors of the system are passed on.
 */
#include "core/files/entries.h"

#include "core/files/rules.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {
namespace {

constexpr std::string_view name_taken = "An entry with that name already exists";

Result<> refuse_to_relocate(const std::string& path) {
  TRY(refuse_git_entry(path));
  return refuse_worktree_source(path);
}

}  // namespace

Result<std::string> create_folder(const std::string& parent, std::string_view name) {
  // The name that comes back may differ from the one given, as " a " becomes "a", so the check for
  // .git and the path must use this one.
  const std::string valid_name = TRY(validate_file_name(name));
  if (is_git_name(valid_name)) return fail("Refusing to name a folder .git");
  TRY(refuse_git_entry(parent));
  std::string target = join_path(parent, valid_name);
  const auto created = create_folder(target);
  if (created) return target;
  if (created.error().kind == ErrorKind::exists) return fail("{}", name_taken);
  return std::unexpected(created.error());
}

Result<std::string> rename_entry(const std::string& path, std::string_view name) {
  const std::string valid_name = TRY(validate_file_name(name));
  if (is_git_name(valid_name)) return fail("Refusing to name an entry .git");
  TRY(refuse_to_relocate(path));
  if (file_name(path).empty()) return fail("Cannot rename a filesystem root");
  std::string target = join_path(parent_path(path), valid_name);
  const auto renamed = rename_to_free_name(path, target);
  if (renamed) return target;
  if (renamed.error().kind == ErrorKind::exists) return fail("{}", name_taken);
  return std::unexpected(renamed.error());
}

Result<std::string> move_entry(const std::string& path, const std::string& destination) {
  if (file_name(path).empty()) return fail("Cannot move a filesystem root");
  if (!is_folder(destination)) return fail("The destination is not a folder");
  TRY(refuse_to_relocate(path));
  TRY(refuse_git_in_path(destination));
  const FileInfo info = TRY(link_info(path));
  std::string target = join_path(destination, file_name(path));
  // Also answers for an entry moved into the folder it is already in, as the target is then the
  // entry itself.
  if (link_info(target)) return fail("{} in that folder", name_taken);
  if (info.kind == FileKind::folder &&
      path_is_within(absolute_normalized_path(destination), absolute_normalized_path(path)))
    return fail("Cannot move a folder into itself");
  // Another program may have taken the name since the check above, so the rename has to refuse a
  // taken one by itself.
  const auto moved = rename_to_free_name(path, target);
  if (moved) return target;
  if (moved.error().kind == ErrorKind::exists) return fail("{} in that folder", name_taken);
  if (moved.error().kind == ErrorKind::not_supported)
    return fail("Cannot move across disks; copy the entry instead");
  return std::unexpected(moved.error());
}

Result<> delete_entry(const std::string& path) {
  TRY(refuse_git_entry(path));
  // Looks at the link and not at what it points to, so a link to a folder is removed like a file
  // and the folder keeps its contents.
  const FileInfo info = TRY(link_info(path));
  return info.kind == FileKind::folder ? remove_tree(path) : remove_file(path);
}

}  // namespace corvid
