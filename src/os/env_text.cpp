#include "os/env_text.h"

#include <string.h>

#include <cstdlib>

#include "base/text.h"

namespace corvid {

std::optional<std::string> env_text(const char* name) {
  const char* value = std::getenv(name);
  if (!value || !is_utf8(value)) return std::nullopt;
  return value;
}

std::optional<std::string> take_env_secret(const char* name) {
  char* value = std::getenv(name);
  if (!value || !*value) return std::nullopt;
  std::string secret = value;
  // Others see the text where it stood at the start, whether or not the variable is still set.
  ::explicit_bzero(value, secret.size());
  ::unsetenv(name);
  return secret;
}

}  // namespace corvid
