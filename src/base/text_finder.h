// Finds texts in others, as they stand but for upper and lower case.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/pattern.h"
#include "base/result.h"

namespace re2 {
class RE2;
}

namespace corvid {

struct TextRange {
  size_t begin;
  size_t end;
};

struct LinePatternOptions {
  bool literal = false;
  bool ignore_case = false;
};

/// Any thread may search with it. Takes linear time, whatever it looks for.
class TextFinder {
 public:
  explicit TextFinder(std::string_view text);
  /// Finds what a regular expression matches within one line: each line feed ends the text for it. Its
  /// errors are sentences on the pattern.
  static Result<TextFinder> for_lines(std::string_view pattern, const LinePatternOptions& options);

  /// False when there is nothing to find in a text, which is quicker to tell than by looking for it.
  bool may_find(std::string_view text) const;
  std::optional<TextRange> find(std::string_view text, size_t from = 0) const;

 private:
  explicit TextFinder(std::shared_ptr<const re2::RE2> expression) : expression_(std::move(expression)) {}

  std::shared_ptr<const re2::RE2> expression_;
  std::optional<Pattern> judge_;  // decides on lines where the expression finds too much
  std::vector<std::shared_ptr<const re2::RE2>> required_;  // one of them is in every match
  bool one_by_one_ = false;                                // the expression has to see each line alone
};

}  // namespace corvid
