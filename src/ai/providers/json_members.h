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

}  // namespace corvid
