// Environment variables that configure the program.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace corvid {

/// The value; nothing when the variable is unset or no UTF-8 text.
std::optional<std::string> env_text(const char* name);

/// Decimal digits, after one "+" at most; nothing for anything else and for what 64 bits can't hold.
std::optional<uint64_t> parse_setting_number(std::string_view text);

}  // namespace corvid
