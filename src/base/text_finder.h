// Finds texts in others, as they stand but for upper and lower case.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace re2 {
class RE2;
}

namespace corvid {

struct TextRange {
  size_t begin;
  size_t end;
};

/// Any thread may search with it.
class TextFinder {
 public:
  explicit TextFinder(std::string_view text);
  /// Finds all places in the lines of JSON text that may hold one of the texts, and some others: a
  /// character can be written as an escape.
  static TextFinder for_json_lines(const std::vector<std::string>& texts);

  std::optional<TextRange> find(std::string_view text, size_t from = 0) const;

 private:
  struct Expression {
    std::string text;
  };
  explicit TextFinder(const Expression& expression);
  std::shared_ptr<const re2::RE2> expression_;
};

}  // namespace corvid
