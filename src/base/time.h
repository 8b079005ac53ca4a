// Wall-clock time as milliseconds since 1970, and its text forms.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace corvid {

/// 0 when the clock stands before 1970.
int64_t now_ms();

/// "2026-12-31T09:05:00.123Z"
std::string format_iso_time(int64_t ms);
/// Reads that form, with or without fraction, and with "Z" or an offset such as "+02:00".
std::optional<int64_t> parse_iso_time(std::string_view text);

}  // namespace corvid
