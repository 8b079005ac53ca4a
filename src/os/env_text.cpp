#include "os/env_text.h"

#include <charconv>
#include <cstdlib>

#include "base/text.h"

namespace corvid {

std::optional<std::string> env_text(const char* name) {
  const char* value = std::getenv(name);
  if (!value || !is_utf8(value)) return std::nullopt;
  return value;
}

std::optional<uint64_t> parse_setting_number(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  uint64_t number = 0;
  const char* end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, number);
  if (text.empty() || error != std::errc() || stop != end) return std::nullopt;
  return number;
}

}  // namespace corvid
