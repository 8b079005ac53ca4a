#include "base/json.h"

#include <boost/json/basic_parser_impl.hpp>
#include <boost/json/value_stack.hpp>
#include <charconv>
#include <cmath>
#include <unordered_set>

#include "base/half_characters.h"
#include "base/json_text.h"
#include "base/text.h"

namespace corvid {
namespace {

// Builds the value, reads fractions exactly (the library's own way may miss by one place), and
// refuses repeated keys where that was asked for.
class Handler {
 public:
  static constexpr size_t max_object_size = boost::json::object::max_size();
  static constexpr size_t max_array_size = boost::json::array::max_size();
  static constexpr size_t max_key_size = boost::json::string::max_size();
  static constexpr size_t max_string_size = boost::json::string::max_size();

  using error_code = boost::json::error_code;
  using string_view = boost::json::string_view;

  explicit Handler(const JsonReadOptions& options) : watch_keys_(options.refuse_repeated_keys) {
    stack_.reset(options.storage);
  }

  Json release() { return stack_.release(); }
  const std::string& refused_key() const { return refused_key_; }
  /// Of the object that ended last, with repeated keys.
  size_t members_given() const { return members_given_; }

  bool on_document_begin(error_code&) { return true; }
  bool on_document_end(error_code&) { return true; }
  bool on_array_begin(error_code&) { return true; }
  bool on_array_end(size_t count, error_code&) {
    stack_.push_array(count);
    return true;
  }
  bool on_object_begin(error_code&) {
    if (watch_keys_) keys_.emplace_back();
    return true;
  }
  bool on_object_end(size_t count, error_code&) {
    if (watch_keys_) keys_.pop_back();
    members_given_ = count;
    stack_.push_object(count);
    return true;
  }
  bool on_string_part(string_view part, size_t, error_code&) {
    stack_.push_chars(part);
    return true;
  }
  bool on_string(string_view part, size_t, error_code&) {
    stack_.push_string(part);
    return true;
  }
  bool on_key_part(string_view part, size_t, error_code&) {
    if (watch_keys_) key_ += part;
    stack_.push_chars(part);
    return true;
  }
  bool on_key(string_view part, size_t, error_code& error) {
    stack_.push_key(part);
    if (!watch_keys_) return true;
    key_ += part;
    if (!keys_.back().insert(key_).second) {
      refused_key_ = key_;
      error = boost::json::error::syntax;
      return false;
    }
    key_.clear();
    return true;
  }
  bool on_number_part(string_view, error_code&) { return true; }
  bool on_int64(int64_t value, string_view, error_code&) {
    stack_.push_int64(value);
    return true;
  }
  bool on_uint64(uint64_t value, string_view, error_code&) {
    stack_.push_uint64(value);
    return true;
  }
  bool on_double(double value, string_view text, error_code& error) {
    std::from_chars(text.data(), text.data() + text.size(), value);
    if (!std::isfinite(value)) {  // it couldn't be written again
      error = boost::json::error::exponent_overflow;
      return false;
    }
    stack_.push_double(value);
    return true;
  }
  bool on_bool(bool value, error_code&) {
    stack_.push_bool(value);
    return true;
  }
  bool on_null(error_code&) {
    stack_.push_null();
    return true;
  }
  bool on_comment_part(string_view, error_code&) { return true; }
  bool on_comment(string_view, error_code&) { return true; }

 private:
  const bool watch_keys_;
  boost::json::value_stack stack_;
  size_t members_given_ = 0;
  std::string key_;
  std::string refused_key_;
  std::vector<std::unordered_set<std::string>> keys_;
};

std::string describe(const boost::json::error_code& code, std::string_view text, size_t offset) {
  if (code == boost::json::error::too_deep) return "recursion limit exceeded";
  if (code == boost::json::error::exponent_overflow) return "number out of range";
  return describe_json_fault(text, offset);
}

/// Where the text stops being sound. The parser takes a character's bytes together, so that behind a bad one
/// it may have passed the end of a string.
size_t fault_offset(std::string_view text, size_t used) {
  return std::min(used, valid_utf8_length(text.substr(0, used)));
}

std::unexpected<Error> fail_at(std::string_view text, size_t offset, std::string_view message) {
  // The fault itself counts as read.
  return fail(ErrorKind::invalid, "{} at {}", message, describe_position(text, offset + 1));
}

void collect_repeated_keys(std::string_view text, std::vector<std::string>& repeated) {
  std::unordered_set<std::string> keys;
  for (JsonParts parts(text); parts.next();) {
    std::string key(parse_json(parts.key())->get_string());
    if (!keys.insert(key).second) repeated.push_back(std::move(key));
  }
}

void append_double(std::string& text, double value) {
  if (!std::isfinite(value)) {
    text += "null";
    return;
  }
  char buffer[32];
  const auto end = std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::scientific).ptr;
  // The shortest digits that read back as this number, without their point, and its place.
  std::string digits;
  const char* at = buffer;
  if (*at == '-') {
    text += '-';
    ++at;
  }
  for (; *at != 'e'; ++at)
    if (*at != '.') digits += *at;
  int exponent = 0;
  at += at[1] == '+' ? 2 : 1;
  std::from_chars(at, end, exponent);

  const int count = static_cast<int>(digits.size());
  const int point = exponent + 1;
  if (count <= point && point <= 16) {
    text += digits;
    text.append(point - count, '0');
    text += ".0";
  } else if (0 < point && point <= 16) {
    text.append(digits, 0, point).append(".").append(digits, point);
  } else if (-5 < point && point <= 0) {
    text.append("0.").append(-point, '0').append(digits);
  } else {
    text += digits[0];
    if (count > 1) text.append(".").append(digits, 1);
    text += fmt::format("e{}", exponent);
  }
}

// One writer for both forms: `indent` counts the levels, -1 means compact.
void append_value(std::string& text, const Json& value, int indent) {
  const auto new_line = [&](int levels) {
    if (indent < 0) return;
    text += '\n';
    text.append(2 * levels, ' ');
  };
  const int inner = indent < 0 ? -1 : indent + 1;
  switch (value.kind()) {
    case boost::json::kind::null:
      text += "null";
      break;
    case boost::json::kind::bool_:
      text += value.get_bool() ? "true" : "false";
      break;
    case boost::json::kind::int64:
      fmt::format_to(std::back_inserter(text), "{}", value.get_int64());
      break;
    case boost::json::kind::uint64:
      fmt::format_to(std::back_inserter(text), "{}", value.get_uint64());
      break;
    case boost::json::kind::double_:
      append_double(text, value.get_double());
      break;
    case boost::json::kind::string:
      append_json_string(text, value.get_string());
      break;
    case boost::json::kind::array: {
      const auto& array = value.get_array();
      text += '[';
      bool first = true;
      for (const auto& item : array) {
        if (!first) text += ',';
        first = false;
        new_line(inner);
        append_value(text, item, inner);
      }
      if (!first) new_line(indent);
      text += ']';
      break;
    }
    case boost::json::kind::object: {
      text += '{';
      bool first = true;
      for (const auto& member : value.get_object()) {
        if (!first) text += ',';
        first = false;
        new_line(inner);
        append_json_string(text, member.key());
        text += indent < 0 ? ":" : ": ";
        append_value(text, member.value(), inner);
      }
      if (!first) new_line(indent);
      text += '}';
      break;
    }
  }
}

}  // namespace

Result<Json> parse_json(std::string_view text, const JsonReadOptions& options) {
  boost::json::parse_options rules;
  rules.max_depth = options.max_depth;
  boost::json::basic_parser<Handler> parser(rules, options);
  boost::json::error_code code;
  const size_t used = parser.write_some(false, text.data(), text.size(), code);
  if (!parser.handler().refused_key().empty())
    return fail_at(text, used, fmt::format("duplicate field `{}`", parser.handler().refused_key()));
  if (code) {
    // The fault of half a character is found behind it, where anything may stand.
    if (const std::string whole = replace_half_characters(std::string(text)); whole != text)
      return parse_json(whole, options);
    const size_t offset = fault_offset(text, used);
    return fail_at(text, offset, describe(code, text, offset));
  }
  if (used < text.size()) return fail_at(text, used, "trailing characters");
  Json value = parser.handler().release();
  if (options.repeated_keys && value.is_object() &&
      parser.handler().members_given() != value.get_object().size())
    collect_repeated_keys(text, *options.repeated_keys);
  return value;
}

void append_json_string(std::string& text, std::string_view value) {
  std::string replaced;
  if (!is_utf8(value)) {
    replaced = to_utf8(value);
    value = replaced;
  }
  text += '"';
  size_t start = 0;
  for (size_t i = 0; i < value.size(); ++i) {
    const auto byte = static_cast<unsigned char>(value[i]);
    if (byte >= 0x20 && byte != '"' && byte != '\\') continue;
    text.append(value, start, i - start);
    start = i + 1;
    switch (byte) {
      case '"':
        text += "\\\"";
        break;
      case '\\':
        text += "\\\\";
        break;
      case '\b':
        text += "\\b";
        break;
      case '\f':
        text += "\\f";
        break;
      case '\n':
        text += "\\n";
        break;
      case '\r':
        text += "\\r";
        break;
      case '\t':
        text += "\\t";
        break;
      default:
        fmt::format_to(std::back_inserter(text), "\\u{:04x}", byte);
    }
  }
  text.append(value, start);
  text += '"';
}

void append_json(std::string& text, const Json& value) {
  append_value(text, value, -1);
}

std::string write_json(const Json& value) {
  std::string text;
  append_value(text, value, -1);
  return text;
}

std::string write_json_pretty(const Json& value) {
  std::string text;
  append_value(text, value, 0);
  return text;
}

const Json* find_member(const Json& value, std::string_view key) {
  return value.is_object() ? value.get_object().if_contains(key) : nullptr;
}

std::optional<std::string_view> string_member(const Json& value, std::string_view key) {
  const Json* member = find_member(value, key);
  if (!member || !member->is_string()) return std::nullopt;
  return std::string_view(member->get_string());
}

std::optional<std::string> text_member(const Json& value, std::string_view key) {
  const auto text = string_member(value, key);
  return text ? std::optional<std::string>(*text) : std::nullopt;
}

std::optional<double> number_member(const Json& value, std::string_view key) {
  const Json* member = find_member(value, key);
  return member && member->is_number() ? std::optional(member->to_number<double>()) : std::nullopt;
}

std::optional<uint64_t> whole_number(const Json& value) {
  if (value.is_uint64()) return value.get_uint64();
  return value.is_int64() && value.get_int64() >= 0 ? std::optional<uint64_t>(value.get_int64())
                                                    : std::nullopt;
}

std::optional<bool> flag_member(const Json& value, std::string_view key) {
  const Json* member = find_member(value, key);
  return member && member->is_bool() ? std::optional(member->get_bool()) : std::nullopt;
}

const JsonArray& list_member(const Json& value, std::string_view key) {
  static const JsonArray none;
  const Json* member = find_member(value, key);
  return member && member->is_array() ? member->get_array() : none;
}

const Json& member_or_null(const Json& value, std::string_view key) {
  static const Json null;
  const Json* member = find_member(value, key);
  return member ? *member : null;
}

}  // namespace corvid
