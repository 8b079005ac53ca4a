// The repositories that another one holds.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/result.h"

namespace corvid {

/// What git prints, byte for byte, when it runs in a folder with these arguments.
using GitQuestion =
    std::function<Result<std::string>(const std::string& folder, const std::vector<std::string>& arguments)>;

/// Where the submodules of a folder's repository lie that are there, whether or not ".gitmodules" tells of
/// them. Costs next to nothing in a repository without any.
Result<std::vector<std::string>> find_submodules(const std::string& folder, const GitQuestion& ask);

}  // namespace corvid
