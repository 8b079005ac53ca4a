// JSON values, and the reader and writers that all JSON text goes through.
#pragma once

#include <boost/json/value.hpp>
#include <string>
#include <string_view>

#include "base/result.h"

namespace corvid {

/// Objects keep the order of insertion; a removed key's place is taken by the last one.
/// Integers stay apart from fractions.
using Json = boost::json::value;
using JsonObject = boost::json::object;
using JsonArray = boost::json::array;

struct JsonReadOptions {
  /// Collects each key that stands twice in the top-level object, in order. The last value wins.
  std::vector<std::string>* repeated_keys = nullptr;
  /// Fails at a key that an object, at any depth, holds already.
  bool refuse_repeated_keys = false;
  /// Where the value's memory comes from: reuse one for many short-lived values.
  boost::json::storage_ptr storage = {};
  size_t max_depth = 128;
};

/// Reads exactly one value with white space around it. An escape that is half a character, as other
/// programs write them, becomes U+FFFD. Errors read "expected value at line 1 column 5".
Result<Json> parse_json(std::string_view text, const JsonReadOptions& options = {});

/// Compact text. Fractions keep a decimal point (1.0, 0.0003, 1e300) and read back as the same
/// number; bytes that are not UTF-8 become U+FFFD; numbers that aren't finite become null.
std::string write_json(const Json& value);
void append_json(std::string& text, const Json& value);

/// Two-space indentation, as in settings files. No line feed at the end.
std::string write_json_pretty(const Json& value);

/// A text as it stands in JSON, with its quotes.
void append_json_string(std::string& text, std::string_view value);

/// The member of an object; nothing when `value` is no object or lacks the key.
const Json* find_member(const Json& value, std::string_view key);
/// The text of a member; nothing when it is missing or no text.
std::optional<std::string_view> string_member(const Json& value, std::string_view key);
/// The same, as a text of its own.
std::optional<std::string> text_member(const Json& value, std::string_view key);
/// Likewise for numbers of any kind and for booleans.
std::optional<double> number_member(const Json& value, std::string_view key);
std::optional<bool> flag_member(const Json& value, std::string_view key);
/// A number without sign and fraction; nothing for all else.
std::optional<uint64_t> whole_number(const Json& value);
/// The list, or an empty one.
const JsonArray& list_member(const Json& value, std::string_view key);
/// The member, whatever it is, or null.
const Json& member_or_null(const Json& value, std::string_view key);

}  // namespace corvid
