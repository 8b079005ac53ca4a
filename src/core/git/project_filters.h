// The programs that projects name as filters for their files. Git would run them for each file that looks
// changed, and after a copy all do.
#pragma once

#include <string>

#include "base/result.h"
#include "core/git/submodules.h"
#include "os/environment.h"

namespace corvid {

/// Adds settings under which git runs no filter that the folder's repository names, or one below it. Those of
/// the person's own settings stay, and so does Git LFS.
Result<> switch_off_project_filters(Environment& environment, const std::string& folder,
                                    const GitQuestion& ask);

}  // namespace corvid
