// Packages: bundles of files that extend the agent, listed in settings files. Here they are found,
// not installed.
#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/record.h"
#include "core/settings/paths.h"

namespace corvid {

/// Whose settings brought something.
enum class ResourceScope : uint8_t { project, user };
template <>
inline constexpr std::array EnumNames<ResourceScope>{EnumName{ResourceScope::project, "project"},
                                                     EnumName{ResourceScope::user, "user"}};

struct NpmPackage {
  std::string name;
  std::optional<std::string> version;
};
struct GitPackage {
  std::string url;  // to clone from
  std::string host, path;
  std::optional<std::string> revision;  // a branch, tag or commit
};
struct LocalPackage {
  std::string path;
};

struct PackageSource {
  std::string text;  // "npm:name@1" for whatever comes from npm, else as written
  std::variant<NpmPackage, GitPackage, LocalPackage> package;
};

/// Reads "npm:name@1", "name", "git:host/owner/repo", "https://host/owner/repo.git", "./folder".
Result<PackageSource> parse_package_source(std::string_view text);

/// Where a package belongs, whether or not it is there. Fails for names that would lead out of the
/// folders for packages.
Result<std::string> package_install_dir(const AgentPaths& paths, const std::string& project,
                                        ResourceScope scope, std::string_view source);

struct ConfiguredPackage {
  std::string source;  // as written
  ResourceScope scope;
  JsonObject entry;                   // what else its entry says
  std::optional<std::string> folder;  // absent when the source can't be read; need not exist
  bool is_there = false;              // there is such a folder, on a disk that answers
};

/// Of a local package, the copy that may have been made of it when it was installed.
std::optional<std::string> local_package_copy(const AgentPaths& paths, const std::string& project,
                                              ResourceScope scope, const LocalPackage& package);

/// The project's packages, if it is trusted, then the user's.
std::vector<ConfiguredPackage> load_configured_packages(const AgentPaths& paths, const std::string& project);

}  // namespace corvid
