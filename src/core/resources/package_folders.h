// The folders of packages, as npm and git fill them. All of them change whole.
#pragma once

#include "base/cancel.h"
#include "core/resources/packages.h"

namespace corvid {

/// Has npm work in the folder that holds packages, such as {"install", "name@latest"}. It works in a copy,
/// since it takes the old package away before the new one has arrived. Changes take turns.
Result<> change_npm_folder(const std::string& folder, const std::vector<std::string>& arguments,
                           const CancelToken& cancel);

/// Clones a package, with what it needs from npm.
Result<> install_git_package(const GitPackage& package, const std::string& folder, const CancelToken& cancel);

/// What npm prints, trimmed. Nobody can be asked, and it gets none of our secrets.
Result<std::string> run_npm(const std::string& folder, std::vector<std::string> arguments,
                            const CancelToken& cancel);

}  // namespace corvid
