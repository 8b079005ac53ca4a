// Tells IP addresses from host names.
#pragma once

#include <string>

namespace corvid {

/// Four decimal numbers from 0 to 255, separated by dots.
bool is_ipv4_address(const std::string& text);
/// Without brackets.
bool is_ipv6_address(const std::string& text);

}  // namespace corvid
