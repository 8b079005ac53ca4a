/*
 * Fills a prompt template in successive passes over the whole text: numbered places, then ranges,
 * then the two names for all arguments. The first two passes share one scanner, which takes a "$"
 * and hands what follows to an expander. An expander either takes its place off the front and
 * returns the replacement, or returns nothing and leaves the text untouched, so that the "$" stays
 * literal.
 */
#include "harness/prompt_templates.h"

#include <algorithm>
#include <limits>
#include <optional>

#include "base/text.h"

namespace corvid {
namespace {

using Arguments = std::vector<std::string>;

std::string_view take_digits(std::string_view& text) {
  const auto end = std::ranges::find_if(text, [](char c) { return c < '0' || c > '9'; });
  const std::string_view digits = text.substr(0, end - text.begin());
  text.remove_prefix(digits.size());
  return digits;
}

std::string join_range(const Arguments& arguments, size_t start, size_t count) {
  // The start is clamped first, or the subtraction below would wrap around. With three arguments,
  // start 11 becomes 3 and the count 0, which joins to an empty string.
  start = std::min(start, arguments.size());
  count = std::min(count, arguments.size() - start);
  return join(Arguments(arguments.begin() + start, arguments.begin() + start + count), " ");
}

/// What stands for a place whose "$" has been taken; takes the rest of it. Nothing when it is none.
using Expand = std::optional<std::string> (*)(std::string_view& text, const Arguments& arguments);

std::optional<std::string> expand_number(std::string_view& text, const Arguments& arguments) {
  const std::string_view digits = take_digits(text);
  if (digits.empty()) return std::nullopt;
  // A number too large to parse counts as 0, and 0 names no argument, so both become empty.
  const uint64_t number = parse_unsigned(digits).value_or(0);
  return number == 0 ? "" : join_range(arguments, number - 1, 1);
}

std::optional<std::string> expand_range(std::string_view& text, const Arguments& arguments) {
  // Works on a copy, so that a place that breaks off before its "}" has taken nothing from the
  // text.
  std::string_view rest = text;
  if (!skip_prefix(rest, "{@:")) return std::nullopt;
  const std::string_view first = take_digits(rest);
  size_t count = std::numeric_limits<size_t>::max();
  if (first.empty()) return std::nullopt;
  if (skip_prefix(rest, ":")) {
    const std::string_view digits = take_digits(rest);
    if (digits.empty()) return std::nullopt;
    count = parse_unsigned(digits).value_or(0);
  }
  if (!skip_prefix(rest, "}")) return std::nullopt;
  text = rest;
  // Places count from 1, and 0 is read as 1: with a, b, c, "${@:2:1}" starts at index 1 and gives
  // "b".
  const uint64_t number = parse_unsigned(first).value_or(0);
  return join_range(arguments, number == 0 ? 0 : number - 1, count);
}

std::string expand_all(std::string_view text, const Arguments& arguments, Expand expand) {
  std::string result;
  while (!text.empty()) {
    const size_t dollar = std::min(text.find('$'), text.size());
    result += text.substr(0, dollar);
    text.remove_prefix(dollar);
    // What an expander returns isn't scanned again in this pass.
    if (skip_prefix(text, "$")) result += expand(text, arguments).value_or("$");
  }
  return result;
}

}  // namespace

std::string expand_prompt_template(std::string_view content, const Arguments& arguments) {
  // Each step also reads what the one before it has put in.
  std::string text = expand_all(content, arguments, expand_number);
  text = expand_all(text, arguments, expand_range);
  const std::string all = join(arguments, " ");
  return replace_all(replace_all(std::move(text), "$ARGUMENTS", all), "$@", all);
}

}  // namespace corvid
