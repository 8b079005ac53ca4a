// The repositories in and below a folder.
#pragma once

#include "base/cancel.h"
#include "base/record.h"

namespace corvid {

struct GitRepo {
  std::string path;
  std::string name;
  std::string relative_path;  // empty for the folder itself and above it
  bool is_current = false;    // it holds the folder
  static const FieldList fields;
};

/// 100 at most, the current one first. Looks 1 to 5 levels down, but not into repositories, hidden folders
/// and those that builds fill.
std::vector<GitRepo> list_git_repositories(const std::string& folder, uint64_t depth,
                                           const CancelToken& cancel);

}  // namespace corvid
