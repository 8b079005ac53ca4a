#include "os/file_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/text.h"
#include "base/time.h"
#include "os/descriptor.h"
#include "os/error.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {
namespace {

using namespace std::chrono_literals;

constexpr int64_t stale_age_ms = 10'000;

thread_local std::vector<std::string> held_file_locks;

int64_t age_of(int64_t made_ms) {
  return now_ms() - made_ms;
}

// When the lock was made, unless it is gone.
std::optional<int64_t> made_at(const std::string& lock_path) {
  const auto info = link_info(lock_path);
  if (!info) return std::nullopt;
  return info->modified_ms;
}

// Old locks are removed by one process at a time: of two that found the same old lock, the slower
// would remove what the quicker has just made. Nobody waits here, since any program may hold the
// folder for its own reasons.
Descriptor guard_folder_of(const std::string& lock_path) {
  Descriptor folder(::open(system_path(parent_path(lock_path)), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (folder && ::flock(folder.get(), LOCK_EX | LOCK_NB) != 0) folder.close();
  return folder;
}

bool is_stale(const std::string& lock_path) {
  const auto made_ms = made_at(lock_path);
  return made_ms && age_of(*made_ms) > stale_age_ms;
}

bool take_over_if_stale(const std::string& lock_path) {
  if (!is_stale(lock_path)) return false;
  const Descriptor guard = guard_folder_of(lock_path);
  return guard && is_stale(lock_path) && ::rmdir(lock_path.c_str()) == 0 &&
         ::mkdir(lock_path.c_str(), 0777) == 0;
}

Result<> make_lock(const std::string& lock_path, const std::string& path,
                   std::chrono::steady_clock::time_point deadline, const CancelToken& cancel) {
  const std::string folder = parent_path(lock_path);
  if (const auto created = create_folders(folder); !created)
    return fail(created.error().kind, "lock {}: {}", to_utf8(lock_path), created.error().message);
  for (auto pause = 2ms;; pause = std::min(2 * pause, 40ms)) {
    if (::mkdir(system_path(lock_path), 0777) == 0) return {};
    const Error error = system_error();
    if (error.kind != ErrorKind::exists)
      return fail(error.kind, "lock {}: {}", to_utf8(lock_path), error.message);
    if (take_over_if_stale(lock_path)) return {};
    if (std::chrono::steady_clock::now() >= deadline)
      return fail(ErrorKind::busy, "{} is locked by another process (nimbo is writing it); try again",
                  to_utf8(path));
    if (!cancel.sleep_for(pause)) return fail_cancelled();
  }
}

}  // namespace

struct FileLockGuard::Lock {
  std::string path;
  int64_t made_ms;

  ~Lock() {
    std::erase(held_file_locks, path);
    // Soon another may take it over, or has done so already.
    const bool old = age_of(made_ms) > stale_age_ms - 1000;
    const Descriptor guard = old ? guard_folder_of(path) : Descriptor();
    if ((guard || !old) && made_at(path) == made_ms) ::rmdir(path.c_str());
  }
};

FileLockGuard::FileLockGuard() = default;
FileLockGuard::FileLockGuard(FileLockGuard&&) noexcept = default;
FileLockGuard::~FileLockGuard() = default;

Result<FileLockGuard> acquire_file_lock(const std::string& path, const FileLockOptions& options,
                                        const CancelToken& cancel) {
  const auto deadline = std::chrono::steady_clock::now() + options.timeout;
  FileLockGuard guard;
  const auto lock = [&](const std::string& file) -> Result<> {
    const std::string lock_path = file + ".lock";
    if (std::ranges::count(held_file_locks, lock_path) > 0) return {};
    TRY(make_lock(lock_path, path, deadline, cancel));
    held_file_locks.push_back(lock_path);
    guard.locks_.push_back(
        std::make_unique<FileLockGuard::Lock>(lock_path, made_at(lock_path).value_or(now_ms())));
    return {};
  };
  std::vector<std::string> files{absolute_path_of_name(path)};
  if (std::string target = absolute_normalized_path(path); target != files[0])
    files.push_back(std::move(target));
  size_t impossible = 0;
  for (const std::string& file : files) {
    const auto locked = lock(file);
    if (locked) continue;
    // The folder of one may take nothing new, and so no lock of anybody.
    if (locked.error().kind == ErrorKind::busy || cancel.cancelled() || ++impossible == files.size())
      return std::unexpected(locked.error());
  }
  return guard;
}

}  // namespace corvid
