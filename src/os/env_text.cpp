#include "os/env_text.h"

#include <cstdlib>

#include "base/text.h"

namespace corvid {

std::optional<std::string> env_text(const char* name) {
  const char* value = std::getenv(name);
  if (!value || !is_utf8(value)) return std::nullopt;
  return value;
}

}  // namespace corvid
