// Finds texts in others, as they stand but for upper and lower case.
#pragma once

#include <memory>
#include <optional>
#include <string_view>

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
  std::optional<TextRange> find(std::string_view text) const;

 private:
  std::shared_ptr<const re2::RE2> expression_;
};

}  // namespace corvid
