// Which of the resource files that were found are on, as the lists in settings files say.
#pragma once

#include <string>
#include <vector>

#include "base/glob.h"

namespace corvid {

/// Entries are globs: "wip*" leaves nothing on but what matches, "!wip*" turns off what matches.
/// "+name" and "-name" turn a file or the files of a folder on and off in spite of these.
class ResourceFilter {
 public:
  explicit ResourceFilter(const std::vector<std::string>& entries);

  /// Paths in entries are taken from `base`.
  bool enables(const std::string& path, const std::string& base) const;
  /// The same for files that nobody listed: plain globs don't matter there.
  bool enables_unlisted(const std::string& path, const std::string& base) const;

 private:
  struct Names;
  bool decide(const Names& names, bool included) const;

  bool has_inclusions_ = false;  // one that can't be read counts, and includes nothing
  std::vector<Glob> included_, excluded_;
  std::vector<std::string> turned_on_, turned_off_;
};

/// A list in a settings file names places to look in, and filters what is found there.
struct ResourceList {
  std::vector<std::string> locations;  // absolute
  std::vector<std::string> filters;
};
ResourceList split_resource_list(const std::vector<std::string>& entries, const std::string& base);

}  // namespace corvid
