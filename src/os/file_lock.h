// The lock around every change of a file that other programs change as well.
//
// The lock of `settings.json` is the folder `settings.json.lock` beside it: whoever makes it holds
// it. One that is older than 10 seconds was left behind, and the next who waits takes it over.
// Where `settings.json` is a link, some programs lock the link and others the file that it leads to.
// So we hold both.
#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <vector>

#include "base/cancel.h"
#include "base/result.h"

namespace corvid {

struct FileLockOptions {
  std::chrono::milliseconds timeout{2000};
};

/// Holds a file's lock as long as it lives, in the thread that took it.
class FileLockGuard {
 public:
  FileLockGuard(FileLockGuard&&) noexcept;
  ~FileLockGuard();

 private:
  struct Lock;
  FileLockGuard();
  friend Result<FileLockGuard> acquire_file_lock(const std::string& path, const FileLockOptions& options,
                                                 const CancelToken& cancel);
  std::vector<std::unique_ptr<Lock>> locks_;  // without those that the thread held already
};

/// Waits for the lock of a file, which need not exist yet. A thread that holds the lock gets it
/// again at once. Fails with kind busy after the time-out.
Result<FileLockGuard> acquire_file_lock(const std::string& path, const FileLockOptions& options = {},
                                        const CancelToken& cancel = CancelToken::none());

}  // namespace corvid
