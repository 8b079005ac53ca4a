// Random bytes and identifiers.
#pragma once

#include <cstddef>
#include <string>

namespace corvid {

/// From the system's secure source.
std::string random_bytes(size_t count);
/// `digits` lower-case hexadecimal digits.
std::string random_hex(size_t digits);
/// A version 4 UUID: all random.
std::string random_uuid();
/// A version 7 UUID: sorts by time, and strictly so within the process.
std::string time_uuid();

}  // namespace corvid
