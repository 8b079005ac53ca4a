// A folder for one test, removed with all that is in it.
#pragma once

#include <filesystem>
#include <stdexcept>
#include <string>
#include <string_view>

#include "base/ids.h"
#include "os/file.h"
#include "os/path.h"

namespace corvid {

/// `const TemporaryFolder folder; write_file(folder / "settings.json", "{}");`
class TemporaryFolder {
 public:
  TemporaryFolder() {
    const auto made = create_folders(path_);
    if (!made) throw std::runtime_error(made.error().message);
  }
  ~TemporaryFolder() { (void)remove_tree(path_); }
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  /// Without links in it.
  const std::string& path() const { return path_; }
  std::string operator/(std::string_view name) const { return join_path(path_, name); }

  /// Makes a link; a relative target is taken from the link's own folder.
  void link(const std::string& target, std::string_view name) const {
    std::filesystem::create_symlink(target, *this / name);
  }

 private:
  const std::string path_ = absolute_normalized_path("/tmp/corvid-test-" + random_hex(16));
};

}  // namespace corvid
