#include "os/staging_folder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include "base/ids.h"
#include "base/task.h"
#include "base/text.h"
#include "os/error.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {
namespace {

constexpr std::string_view name_start = ".corvid-new-";
constexpr std::string_view unlocked_name_start = ".corvid-unlocked-";

Descriptor open_folder(const std::string& path) {
  return Descriptor(::open(system_path(path), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

/// Nothing when another works there, or the folder has gone.
Descriptor lock_folder(const std::string& path) {
  Descriptor folder = open_folder(path);
  if (folder && (::flock(folder.get(), LOCK_EX | LOCK_NB) != 0 || !exists(path))) folder.close();
  return folder;
}

void remove_abandoned(const std::string& parent) {
  for (const FolderEntry& entry : list_folder(parent).value_or(std::vector<FolderEntry>())) {
    if (entry.kind != FileKind::folder || !entry.name.starts_with(name_start)) continue;
    const std::string path = join_path(parent, entry.name);
    if (const Descriptor lock = lock_folder(path)) (void)remove_tree(path);
  }
}

/// Some file systems can't exchange two names in one step.
Result<> change_places_in_steps(const std::string& ready, const std::string& place) {
  const std::string aside = ready + "-old";
  TRY(rename_file(place, aside));
  if (auto moved = rename_file(ready, place); !moved) {
    (void)rename_file(aside, place);
    return moved;
  }
  return rename_file(aside, ready);
}

Result<> exchange(const std::string& ready, const std::string& place) {
  if (!link_info(place)) return rename_to_free_name(ready, place);
  if (::renameat2(AT_FDCWD, system_path(ready), AT_FDCWD, system_path(place), RENAME_EXCHANGE) == 0)
    return {};
  if (errno != EINVAL && errno != ENOSYS) return fail_system();
  return change_places_in_steps(ready, place);
}

}  // namespace

Result<StagingFolder> StagingFolder::make(const std::string& parent) {
  if (const auto made = create_folders(parent); !made)
    return fail(made.error().kind, "{}: {}", to_utf8(parent), made.error().message);
  remove_abandoned(parent);
  const std::string id = random_uuid();
  std::string path = join_path(parent, std::string(name_start) + id);
  // Without its lock it would count as abandoned, so it gets its name only then.
  const std::string unlocked = join_path(parent, std::string(unlocked_name_start) + id);
  // Private repositories are made ready in folders that everybody may enter.
  TRY(create_folder(unlocked, secret_folder_mode));
  // Some file systems have no such locks. There, what a kill leaves stays.
  Descriptor lock = lock_folder(unlocked);
  TRY(rename_file(unlocked, path));
  return StagingFolder(std::move(path), std::move(lock));
}

StagingFolder::~StagingFolder() {
  if (!path_.empty()) (void)remove_tree(path_);
}

void StagingFolder::remove_later() && {
  // It may outlive main. What is left of a folder then goes like what others have abandoned.
  static auto* const removals = new TaskGroup;
  // Without a thread the folder goes here.
  (void)removals->start("removal", [folder = std::optional(std::move(*this))]() mutable { folder.reset(); });
}

std::string StagingFolder::operator/(std::string_view name) const {
  return join_path(path_, name);
}

Result<> change_places(const std::string& ready, const std::string& place) {
  const std::string parent = parent_path(place);
  TRY(create_folders(parent));
  const Descriptor folder = open_folder(ready);
  if (!folder || ::syncfs(folder.get()) != 0) return fail_system();
  TRY(exchange(ready, place));
  // Before anybody deletes the old one.
  if (const Descriptor above = open_folder(parent)) (void)::fsync(above.get());
  return {};
}

}  // namespace corvid
