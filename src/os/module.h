// Parts of the program that are loaded only once somebody needs them.
#pragma once

#include <string>

#include "base/result.h"

namespace corvid {

/// What a module offers under a name. Its file lies in the program's own folder, and stays loaded.
Result<const void*> find_in_module(const std::string& file, const char* name);

}  // namespace corvid
