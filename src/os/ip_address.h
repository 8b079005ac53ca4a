// Tells IP addresses from host names.
#pragma once

#include <string>
#include <vector>

namespace corvid {

/// Four decimal numbers from 0 to 255, separated by dots.
bool is_ipv4_address(const std::string& text);
/// Without brackets.
bool is_ipv6_address(const std::string& text);

/// This machine's addresses in its networks, by which others reach it.
std::vector<std::string> own_ipv4_addresses();

}  // namespace corvid
