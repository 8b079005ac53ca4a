// Environment variables that configure the program.
#pragma once

#include <optional>
#include <string>

namespace corvid {

/// The value; nothing when the variable is unset or no UTF-8 text.
std::optional<std::string> env_text(const char* name);

/// Takes a secret out of our environment, where every process of the same user can read it: the commands of
/// agents, too. Any bytes; nothing when it is unset or empty. Call it before the first thread starts and
/// before the program forks.
std::optional<std::string> take_env_secret(const char* name);

}  // namespace corvid
