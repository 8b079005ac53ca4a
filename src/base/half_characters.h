// Characters cut in two. Programs that count in UTF-16 cut texts anywhere, and write what is left of such a
// character into JSON as the escape of a number that stands for none.
#pragma once

#include <string>
#include <string_view>

namespace corvid {

/// The JSON text with U+FFFD in place of each half, in as many bytes.
std::string replace_half_characters(std::string json);

/// Puts them together again where a text comes in pieces, each in a JSON text of its own.
class HalfCharacters {
 public:
  /// Keeps the half that a text ends with for the text, here or in a later call, that begins with the other.
  /// What it gives lives until the next call, and no longer than `json`.
  std::string_view join(std::string_view json);

 private:
  std::string first_half_;  // its escape
  std::string joined_;
};

}  // namespace corvid
