// Environment variables that configure the program.
#pragma once

#include <optional>
#include <string>

namespace corvid {

/// The value; nothing when the variable is unset or no UTF-8 text.
std::optional<std::string> env_text(const char* name);

}  // namespace corvid
