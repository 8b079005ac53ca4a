/*
 * Scans JSON text by its quotes, brackets and separators and keeps just enough state to word a
 * fault or cut out a part. For a fault, the text before it is replayed into a stack of open
 * brackets and the last token, which together pick the message. JsonParts instead shortens one
 * view from the front: the constructor drops the opening bracket, then next() takes part after
 * part. Both step over strings with string_end, so brackets inside quotes don't count.
 */
#include "base/json_text.h"

#include <fmt/core.h>

#include <algorithm>

namespace corvid {
namespace {

constexpr std::string_view white_space = " \t\r\n";

// The offset behind the text in quotes that begins at `start`; npos when it doesn't end.
size_t string_end(std::string_view text, size_t start) {
  size_t at = start + 1;
  while ((at = text.find_first_of("\"\\", at)) != std::string_view::npos) {
    if (text[at] == '"') return at + 1;
    // Skips the backslash and the byte it escapes: in `"a\"b"` the search goes on at 4 and stops
    // at the quote at 5. Beyond the end it finds nothing.
    at += 2;
  }
  return at;
}

// Where a reader stands.
struct Context {
  std::string open;  // a '{' or '[' for each level
  char last = 0;     // '{', '[', ',' or ':', or 'k' for a key and 'v' for any other value
  bool in_string = false;
};

Context context_behind(std::string_view text) {
  Context context;
  for (size_t i = text.find_first_not_of(white_space); i < text.size();
       i = text.find_first_not_of(white_space, i)) {
    const char byte = text[i++];
    if (byte == '"') {
      // A string straight inside an object is a key unless a colon came just before: `{"a":"b"`
      // gives 'k', then 'v'.
      const bool key = context.open.ends_with('{') && context.last != ':';
      context.last = key ? 'k' : 'v';
      i = string_end(text, i - 1);
      context.in_string = i == std::string_view::npos;
    } else if (byte == '{' || byte == '[') {
      context.open += context.last = byte;
    } else if (byte == '}' || byte == ']') {
      // Relies on sound text, where a closing bracket has its opening one. What it closes counts
      // as a value of the level around it.
      context.open.pop_back();
      context.last = 'v';
    } else {
      context.last = byte == ',' || byte == ':' ? byte : 'v';
    }
  }
  return context;
}

std::string_view describe_end(const Context& context) {
  if (context.in_string) return "EOF while parsing a string";
  if (context.open.empty() || context.last == ',' || context.last == ':') return "EOF while parsing a value";
  return context.open.ends_with('{') ? "EOF while parsing an object" : "EOF while parsing a list";
}

std::string_view describe_fault_in_string(unsigned char byte) {
  if (byte < 0x20) return "control character while parsing a string";
  return byte < 0x80 ? "invalid escape" : "invalid UTF-8";
}

}  // namespace

std::string describe_json_fault(std::string_view text, size_t offset) {
  const Context context = context_behind(text.substr(0, offset));
  const auto describe = [&]() -> std::string_view {
    if (offset >= text.size()) return describe_end(context);
    if (context.in_string) return describe_fault_in_string(text[offset]);
    const bool in_object = context.open.ends_with('{');
    switch (context.last) {
      case 'k':
        return "expected `:`";
      case 'v':
        // Behind a value at least one byte was read, so `offset - 1` exists. A sign or dot there
        // means a number broke off, as in `-x`.
        if (std::string_view(".+-").contains(text[offset - 1])) return "invalid number";
        return in_object ? "expected `,` or `}`" : "expected `,` or `]`";
      case ',':
        if (text[offset] == (in_object ? '}' : ']')) return "trailing comma";
        break;
    }
    return in_object && context.last != ':' ? "key must be a string" : "expected value";
  };
  return std::string(describe());
}

std::string describe_position(std::string_view text, size_t bytes_read) {
  const std::string_view read = text.substr(0, bytes_read);
  const auto line = std::ranges::count(read, '\n') + 1;
  // For "a\nbc" with 3 bytes read this is 3 - 2 = 1, the column of the "b". Right behind a newline
  // it is 0.
  const size_t column = read.size() - (read.rfind('\n') + 1);  // npos + 1 is 0
  return fmt::format("line {} column {}", line, column);
}

JsonParts::JsonParts(std::string_view text) : rest_(text) {
  skip_space();
  object_ = rest_.starts_with('{');
  if (!object_ && !rest_.starts_with('[')) rest_ = {};
  if (!rest_.empty()) rest_.remove_prefix(1);
}

bool JsonParts::next() {
  skip_space();
  if (rest_.starts_with(',')) rest_.remove_prefix(1);
  skip_space();
  // The closing bracket stays in `rest_`, so a further call returns false again.
  if (rest_.empty() || rest_.starts_with('}') || rest_.starts_with(']')) return false;
  if (object_) {
    key_ = take_value();
    skip_space();
    rest_.remove_prefix(1);  // the colon
    skip_space();
  }
  value_ = take_value();
  return true;
}

void JsonParts::skip_space() {
  rest_.remove_prefix(std::min(rest_.find_first_not_of(white_space), rest_.size()));
}

std::string_view JsonParts::take_value() {
  size_t at = 0;
  size_t depth = 0;
  do {
    const char byte = rest_[at];
    if (byte == '"') {
      at = string_end(rest_, at);
    } else if (byte == '{' || byte == '[') {
      ++depth, ++at;
    } else if (byte == '}' || byte == ']') {
      --depth, ++at;
    } else if (depth > 0) {
      // Inside a nested value, commas and scalars are passed over; only strings and brackets can
      // affect where it ends.
      at = rest_.find_first_of("\"{}[]", at);
    } else {
      at = rest_.find_first_of(" \t\r\n,:}]", at);
    }
  } while (depth > 0);
  const std::string_view value = rest_.substr(0, at);
  rest_.remove_prefix(value.size());
  return value;
}

}  // namespace corvid
