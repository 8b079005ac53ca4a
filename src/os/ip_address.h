// Tells IP addresses from host names.
#pragma once

#include <string>
#include <vector>

namespace corvid {

/// Four decimal numbers from 0 to 255, separated by dots.
bool is_ipv4_address(const std::string& text);
/// Without brackets.
bool is_ipv6_address(const std::string& text);

/// What tells one sender from another: an IPv4 address, or the first half of an IPv6 address, whose second
/// half is the sender's to choose. Empty for what is no address.
std::string sender_part(const std::string& address);

/// This machine's addresses in its networks, by which others reach it.
std::vector<std::string> own_ipv4_addresses();

}  // namespace corvid
