#include "base/half_characters.h"

#include <charconv>
#include <cstdint>
#include <string_view>
#include <utility>

namespace corvid {
namespace {

constexpr size_t escape_size = 6;  // of "\ud83d"

/// The UTF-16 unit whose escape stands there; 0 when none does.
uint32_t escaped_unit(std::string_view text, size_t at) {
  if (at + escape_size > text.size() || !text.substr(at).starts_with("\\u")) return 0;
  uint32_t unit = 0;
  const char* const end = text.data() + at + escape_size;
  return std::from_chars(text.data() + at + 2, end, unit, 16).ptr == end ? unit : 0;
}
bool begins_character(uint32_t unit) {
  return unit >= 0xd800 && unit < 0xdc00;
}
bool ends_character(uint32_t unit) {
  return unit >= 0xdc00 && unit < 0xe000;
}

/// Calls visit(at, unit) for each half that stands alone. It may change the text, and gives the place from
/// which to go on.
void for_each_half(std::string& text, const auto& visit) {
  for (size_t at = text.find('\\'); at != text.npos; at = text.find('\\', at)) {
    const uint32_t unit = escaped_unit(text, at);
    if (begins_character(unit) && ends_character(escaped_unit(text, at + escape_size)))
      at += 2 * escape_size;
    else if (begins_character(unit) || ends_character(unit))
      at = visit(at, unit);
    else
      at += 2;
  }
}

}  // namespace

std::string replace_half_characters(std::string json) {
  for_each_half(json, [&](size_t at, uint32_t) {
    json.replace(at + 2, 4, "fffd");
    return at + escape_size;
  });
  return json;
}

std::string_view HalfCharacters::join(std::string_view json) {
  if (!json.contains("\\u")) return json;  // as nearly always
  joined_ = json;
  for_each_half(joined_, [&](size_t at, uint32_t unit) {
    const size_t behind = at + escape_size;
    if (begins_character(unit)) {
      if (!joined_.substr(behind, 1).starts_with('"')) return behind;
      first_half_ = joined_.substr(at, escape_size);
      joined_.erase(at, escape_size);
      return at;
    }
    const std::string_view before(joined_.data(), at);
    // A quote that is part of the text has a backslash of its own.
    const bool opens_text = before.ends_with('"') && !before.ends_with("\\\"");
    if (!opens_text || first_half_.empty()) return behind;
    joined_.insert(at, std::exchange(first_half_, {}));
    return behind + escape_size;
  });
  return joined_;
}

}  // namespace corvid
