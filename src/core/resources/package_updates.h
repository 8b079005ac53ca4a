// Whether there is something newer than what is installed of a package. Only npm can tell.
#pragma once

#include "core/resources/install.h"

namespace corvid {

/// An answer's row for each package, in their order. Sources that can't be read have none.
JsonArray check_package_updates(const AgentPaths& paths, const std::vector<PackageChoice>& packages,
                                const CancelToken& cancel);

}  // namespace corvid
