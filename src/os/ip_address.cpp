/*
 * Checks and shortens IP addresses given as text, and lists those of this machine's interfaces.
 * inet_pton does the parsing, and inet_ntop writes results in one form, so that they can be
 * compared as text.
 */
#include "os/ip_address.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>

namespace corvid {

bool is_ipv4_address(const std::string& text) {
  in_addr address;
  return inet_pton(AF_INET, text.c_str(), &address) == 1;
}

bool is_ipv6_address(const std::string& text) {
  in6_addr address;
  return inet_pton(AF_INET6, text.c_str(), &address) == 1;
}

std::string sender_part(const std::string& address) {
  if (is_ipv4_address(address)) return address;
  in6_addr bytes;
  const std::string plain = address.substr(0, address.find('%'));  // without its interface
  if (inet_pton(AF_INET6, plain.c_str(), &bytes) != 1) return "";
  char text[INET6_ADDRSTRLEN];
  if (IN6_IS_ADDR_V4MAPPED(&bytes)) return inet_ntop(AF_INET, bytes.s6_addr + 12, text, sizeof text);
  // Clears the last 8 bytes: "2001:db8:1:2:3:4:5:6" gives "2001:db8:1:2::".
  std::fill(std::begin(bytes.s6_addr) + 8, std::end(bytes.s6_addr), 0);
  return inet_ntop(AF_INET6, &bytes, text, sizeof text);
}

std::vector<std::string> own_ipv4_addresses() {
  std::vector<std::string> addresses;
  ifaddrs* all = nullptr;
  if (getifaddrs(&all) != 0) return addresses;
  for (const ifaddrs* each = all; each; each = each->ifa_next) {
    // An interface may come without an address, so the pointer is checked before the family.
    if (!each->ifa_addr || each->ifa_addr->sa_family != AF_INET || each->ifa_flags & IFF_LOOPBACK) continue;
    char text[INET_ADDRSTRLEN];
    inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in*>(each->ifa_addr)->sin_addr, text, sizeof text);
    addresses.emplace_back(text);
  }
  freeifaddrs(all);
  return addresses;
}

}  // namespace corvid
