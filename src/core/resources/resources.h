// What extends the agent, from all places: packages, the lists in settings files, and the folders
// that are searched by themselves.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/resources/files.h"
#include "core/resources/packages.h"
#include "core/settings/paths.h"

namespace corvid {

struct Resource {
  ResourceFile file;
  std::string source;  // "local": listed in settings; "auto": lay in a folder; else the package's source
  ResourceScope scope;
  std::optional<std::string> package_root;
  std::string base_dir;  // what the entries of settings files are taken from
  bool enabled = true;

  /// "top-level" or "package"
  std::string_view origin() const { return package_root ? "package" : "top-level"; }
};

struct Resources {
  std::vector<Resource> found;                // no file twice; what counts more comes first
  std::vector<std::string> missing_packages;  // sources of those that aren't there
  bool project_trusted = false;
};

/// Nothing of a project that isn't trusted. Looks at everything anew. A search that is cancelled gives what
/// it has found.
Resources find_resources(const AgentPaths& paths, const std::string& project, ResourceKind kind,
                         const CancelToken& cancel = CancelToken::none());

}  // namespace corvid
