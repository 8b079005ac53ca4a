// Careful looks into what services send.
#pragma once

#include <optional>
#include <string_view>

#include "base/json.h"

namespace corvid {

/// The member when it is a whole number of 64 bits with a sign.
inline std::optional<int64_t> integer_member(const Json& value, std::string_view key) {
  const Json* member = find_member(value, key);
  return member && member->is_int64() ? std::optional(member->get_int64()) : std::nullopt;
}

/// The member, or null.
inline const Json& member_or_null(const Json& value, std::string_view key) {
  static const Json null;
  const Json* member = find_member(value, key);
  return member ? *member : null;
}

}  // namespace corvid
