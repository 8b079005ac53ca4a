// Reads the JSON that models write: cut off anywhere, or with raw control characters in its texts.
#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

namespace corvid {

/// The best value that a text still arriving gives: open texts and brackets are closed, a trailing
/// comma is dropped. The empty object when nothing can be made of it.
Json parse_partial_json(std::string_view text);

/// Reads a whole value; where that fails, once more with its texts repaired.
Result<Json> parse_json_with_escapes(std::string_view text);

/// Writes raw control characters and bad backslashes inside texts as JSON wants them.
std::string escape_string_controls(std::string_view text);

}  // namespace corvid
