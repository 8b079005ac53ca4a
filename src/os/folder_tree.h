// A folder with all that is below it. No link leads out of it: none is followed, not even one that takes
// the place of a folder while we are looking.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "os/file.h"

namespace corvid {

/// Any thread may use it. Places are paths from the folder; "" is the folder itself.
class FolderTree {
 public:
  /// Links on the way to the folder are followed. Fails when nobody may list it.
  static Result<FolderTree> open(const std::string& path);

  Result<std::vector<FolderEntry>> list(const std::string& place) const;
  /// Opens a regular file for reading. Don't try it on other entries: pipes and devices notice.
  Result<OpenFile> open_file(const std::string& place) const;
  /// Places of disks that answer no more. Nothing can be listed or opened there.
  const std::set<std::string>& silent() const { return silent_; }

 private:
  FolderTree(Descriptor root, std::set<std::string> silent)
      : root_(std::move(root)), silent_(std::move(silent)) {}
  Descriptor open_below(const std::string& place, int flags) const;

  Descriptor root_;
  std::set<std::string> silent_;
};

}  // namespace corvid
