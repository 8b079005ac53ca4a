// A second look at JSON text, without building values: what is wrong with it, and where in it a
// value stands. Reading itself doesn't keep track of that.
#pragma once

#include <string>
#include <string_view>

namespace corvid {

/// Says why text that is sound up to `offset` can't go on, or end, as it does there: "expected `:`".
std::string describe_json_fault(std::string_view text, size_t offset);

/// "line 3 column 7", when so many bytes were read. Columns count bytes, from 1.
std::string describe_position(std::string_view text, size_t bytes_read);

/// The members of an object or the elements of a list, in text that parse_json reads:
/// `for (JsonParts parts(text); parts.next();)`. Other values have none.
class JsonParts {
 public:
  explicit JsonParts(std::string_view text);
  /// Goes to the first or next part; false at the end.
  bool next();

  /// The parts' own bytes, inside the text that was given.
  std::string_view key() const { return key_; }  // with its quotes; empty in a list
  std::string_view value() const { return value_; }

 private:
  void skip_space();
  std::string_view take_value();

  std::string_view rest_;
  bool object_ = false;
  std::string_view key_;
  std::string_view value_;
};

}  // namespace corvid
