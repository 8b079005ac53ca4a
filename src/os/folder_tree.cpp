/*
 * Reaches what is below a folder through one descriptor, which open() gets once. Both list() and
 * open_file() go through open_below(), which turns away places on silent disks before it asks the
 * system, and lets the kernel refuse ways out of the folder.
 */
#include "os/folder_tree.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "os/error.h"
#include "os/path.h"
#include "os/remote_disks.h"

namespace corvid {

Result<FolderTree> FolderTree::open(const std::string& path) {
  TRY(expect_disk_to_answer(path));
  Descriptor root(::open(system_path(path), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!root) return fail_system();
  // The descriptor's link in /proc tells which folder was opened, with links resolved; the path as
  // given is only the fallback.
  const auto folder = read_link(fmt::format("/proc/self/fd/{}", root.get()));
  FolderTree tree(std::move(root), RemoteDisks().silent_below(folder.value_or(path)));
  // Some sandboxes refuse the call that opens what is below: better to say so than to find nothing.
  if (!tree.open_below("", O_DIRECTORY)) return fail_system();
  return tree;
}

// The C library has no function for this call.
Descriptor FolderTree::open_below(const std::string& place, int flags) const {
  const auto holds = [&](const std::string& silent) { return path_is_within(place, silent); };
  // Decided by the text of the place, because a call to such a disk might not return.
  if (std::ranges::any_of(silent_, holds)) {
    errno = ETIMEDOUT;
    return {};
  }
  // RESOLVE_BENEATH refuses absolute paths and a ".." that climbs above the root;
  // RESOLVE_NO_SYMLINKS fails on a link in any component.
  const open_how how{.flags = static_cast<uint64_t>(flags | O_RDONLY | O_CLOEXEC),
                     .mode = 0,
                     .resolve = RESOLVE_BENEATH | RESOLVE_NO_SYMLINKS};
  const char* path = place.empty() ? "." : system_path(place);
  return Descriptor(static_cast<int>(::syscall(SYS_openat2, root_.get(), path, &how, sizeof how)));
}

Result<std::vector<FolderEntry>> FolderTree::list(const std::string& place) const {
  return list_folder(open_below(place, O_DIRECTORY));
}

Result<OpenFile> FolderTree::open_file(const std::string& place) const {
  // O_NONBLOCK keeps a pipe without a writer from holding us up, O_NOCTTY keeps a terminal from
  // becoming ours.
  return regular_file(open_below(place, O_NONBLOCK | O_NOCTTY));
}

}  // namespace corvid
