// A stored conversation as plain text, for people to read and for other sessions to learn from.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/result.h"

namespace corvid {

struct SessionReference {
  std::optional<std::string> title;  // the session's name
  std::string text;
  size_t message_count = 0;
  size_t omitted_count = 0;
};

struct ReferenceLimits {
  size_t messages = 300;
  size_t characters = 40'000;
};

/// What the user and the agent said on the branch of the last entry. A long conversation loses its middle.
Result<SessionReference> build_session_reference(const std::string& path, const ReferenceLimits& limits = {});

}  // namespace corvid
