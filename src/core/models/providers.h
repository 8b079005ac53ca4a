// The providers that this program knows by name.
#pragma once

#include <array>
#include <span>
#include <string>
#include <string_view>

namespace corvid {

struct ProviderInfo {
  std::string_view id;
  std::string_view display_name;
  std::string_view sign_in_label = {};  // empty: no subscription to sign in to
  /// The environment variables that may hold its key, in the order in which they count.
  std::array<const char*, 3> key_variables = {};
  bool accepts_api_key = true;
};

std::span<const ProviderInfo> known_providers();
/// Null for one of the user's own.
const ProviderInfo* find_provider_info(std::string_view provider);
/// The id itself when it isn't known.
std::string provider_display_name(std::string_view provider);

}  // namespace corvid
