// Installs, updates, switches and removes packages. Settings files list them; npm and git bring them.
//
// What was installed works until its successor is complete, and stays when something fails.
#pragma once

#include "base/cancel.h"
#include "core/resources/packages.h"

namespace corvid {

/// A package as somebody asks for it.
struct PackageChoice {
  std::string source;
  ResourceScope scope = ResourceScope::user;
  std::string project;  // of a project's package
};

/// What npm is asked for: "name", or "name@1" with the version that the source names. Fails for what npm
/// would take for something else than a version.
Result<std::string> npm_specifier(const NpmPackage& package);

/// Brings what is there now, and then adds the source to the settings. One that already lists the package
/// with another version or branch keeps its place there.
Result<> install_package(const AgentPaths& paths, const PackageChoice& choice, const CancelToken& cancel);
/// The same, but a local package is what it is.
Result<> update_package(const AgentPaths& paths, const PackageChoice& choice, const CancelToken& cancel);

/// Out of the settings first. A local package's own folder stays.
Result<> remove_package(const AgentPaths& paths, const PackageChoice& choice, const CancelToken& cancel);

/// One that is switched off stays installed, and brings nothing.
Result<> set_package_enabled(const AgentPaths& paths, const PackageChoice& choice, bool enabled);

}  // namespace corvid
