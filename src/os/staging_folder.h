// Folders that change whole: the new one is made ready beside its place, and takes it in one step.
#pragma once

#include <string>
#include <string_view>

#include "os/descriptor.h"

namespace corvid {

/// Room to make things ready in. It goes with all that is in it; if we are killed, with the next one that is
/// made in the same folder.
class StagingFolder {
 public:
  /// `parent` is the folder that it lies in, which is made when it is missing.
  static Result<StagingFolder> make(const std::string& parent);
  StagingFolder(StagingFolder&& other) noexcept
      : path_(std::exchange(other.path_, {})), lock_(std::move(other.lock_)) {}
  ~StagingFolder();
  /// Lets it go without waiting. Where the old one was large, that takes seconds on some disks.
  void remove_later() &&;

  const std::string& path() const { return path_; }
  std::string operator/(std::string_view name) const;

 private:
  StagingFolder(std::string path, Descriptor lock) : path_(std::move(path)), lock_(std::move(lock)) {}

  std::string path_;
  Descriptor lock_;  // tells others that somebody works there
};

/// Puts a folder into its place, on the same file system, once all of it is on the disk. Whoever looks, and
/// whatever is killed when, finds the old one or the new. The old one lies where the new one was then: the
/// same call again brings it back. Nothing may be at the place yet.
Result<> change_places(const std::string& ready, const std::string& place);

}  // namespace corvid
