// The lock around every change of a file that other programs change as well.
//
// The lock of `settings.json` is the folder `settings.json.lock` beside it: whoever makes it holds
// it. One that is older than 10 seconds was left behind, and the next who waits takes it over.
#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "base/cancel.h"
#include "base/result.h"

namespace corvid {

struct FileLockOptions {
  bool follow_links = false;  // lock beside the file that links lead to
  std::chrono::milliseconds timeout{2000};
};

/// Holds a file's lock as long as it lives, in the thread that took it.
class FileLockGuard {
 public:
  FileLockGuard(FileLockGuard&&) noexcept;
  ~FileLockGuard();

 private:
  struct Lock;
  explicit FileLockGuard(std::unique_ptr<Lock> lock);
  friend Result<FileLockGuard> acquire_file_lock(const std::string& path, const FileLockOptions& options,
                                                 const CancelToken& cancel);
  std::unique_ptr<Lock> lock_;  // nothing when the thread held the lock already
};

/// Waits for the lock of a file, which need not exist yet. A thread that holds the lock gets it
/// again at once. Fails with kind busy after the time-out.
Result<FileLockGuard> acquire_file_lock(const std::string& path, const FileLockOptions& options = {},
                                        const CancelToken& cancel = CancelToken::none());

}  // namespace corvid
