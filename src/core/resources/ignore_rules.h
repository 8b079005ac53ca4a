// What the ignore files of a folder tree leave out, read as git reads them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/glob.h"

namespace corvid {

class IgnoreRules {
 public:
  /// The lines of an ignore file that lies in `folder`. They hold below it; later ones win.
  void add(const std::string& folder, std::string_view lines);

  /// Asks about the path alone, not the folders above it.
  bool ignores(const std::string& path, bool is_folder) const;

 private:
  struct Rule {
    std::string folder;
    Glob glob;
    bool ignores;
    bool folders_only;
    bool whole_path;  // else the last name alone
  };
  void add_line(const std::string& folder, std::string_view line);

  std::vector<Rule> rules_;
};

}  // namespace corvid
