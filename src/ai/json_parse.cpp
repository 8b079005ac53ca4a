#include "ai/json_parse.h"

#include <cctype>

#include "base/text.h"

namespace corvid {
namespace {

bool is_unicode_escape(std::string_view text) {
  return text.size() >= 6 && text.substr(0, 2) == "\\u" &&
         std::ranges::all_of(text.substr(2, 4), [](unsigned char digit) { return std::isxdigit(digit); });
}

// Appends what stands at the start of `rest`, inside a text, and tells how much that was.
size_t escape_next(std::string& repaired, std::string_view rest) {
  const char character = rest.front();
  if (character == '\\') {
    const size_t length = is_unicode_escape(rest)                                               ? 6
                          : rest.size() > 1 && std::string_view("\"\\/bfnrt").contains(rest[1]) ? 2
                                                                                                : 1;
    repaired += length > 1 ? rest.substr(0, length) : "\\\\";
    return length;
  }
  if (static_cast<unsigned char>(character) >= 0x20) {
    repaired += character;
    return 1;
  }
  std::string quoted;
  append_json_string(quoted, rest.substr(0, 1));
  repaired += std::string_view(quoted).substr(1, quoted.size() - 2);
  return 1;
}

Result<Json> close_partial_json(std::string_view text) {
  std::string closed(text);
  std::string open;  // the brackets that will close what is open, outermost first
  size_t last = 0;   // the last character that isn't white space
  bool in_string = false, escaped = false;
  for (size_t i = 0; i < text.size(); ++i) {
    const char character = text[i];
    if (in_string) {
      if (character == '"' && !escaped) in_string = false;
      escaped = character == '\\' && !escaped;
    } else if (character == '"') {
      in_string = true;
    } else if (character == '[' || character == '{') {
      open += character == '[' ? ']' : '}';
    } else if ((character == ']' || character == '}') && !open.empty()) {
      open.pop_back();
    } else if (std::string_view(" \t\n\r").contains(character)) {
      continue;
    }
    last = i;
  }
  if (in_string)
    closed += '"';
  else if (!text.empty() && text[last] == ',')
    closed.erase(last, 1);
  closed.append(open.rbegin(), open.rend());
  return parse_json(closed);
}

}  // namespace

std::string escape_string_controls(std::string_view text) {
  std::string repaired;
  repaired.reserve(text.size());
  bool in_string = false;
  while (!text.empty()) {
    size_t length = 1;
    if (in_string && text.front() != '"') {
      length = escape_next(repaired, text);
    } else {
      if (text.front() == '"') in_string = !in_string;
      repaired += text.front();
    }
    text.remove_prefix(length);
  }
  return repaired;
}

Result<Json> parse_json_with_escapes(std::string_view text) {
  auto value = parse_json(text);
  if (value) return value;
  const std::string repaired = escape_string_controls(text);
  return repaired == text ? value : parse_json(repaired);
}

Json parse_partial_json(std::string_view text) {
  text = trim(text);
  if (text.empty()) return JsonObject();
  auto value = parse_json_with_escapes(text);
  if (!value) value = close_partial_json(text);
  if (!value) value = close_partial_json(escape_string_controls(text));
  return value ? *std::move(value) : JsonObject();
}

}  // namespace corvid
