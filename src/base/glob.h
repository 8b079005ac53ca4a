// Patterns for names and paths, as in `*.ts`, `src/**/*.{c,h}` and `[a-z]?`.
#pragma once

#include <memory>
#include <string_view>

#include "base/result.h"

namespace re2 {
class RE2;
}

namespace corvid {

enum class GlobStyle : uint8_t {
  /// `*` and `?` match "/" too. Braces hold alternatives, `\` is an ordinary character.
  usual,
  /// As in ignore files: `*` and `?` stay within one name, `\` takes the next character as it is, and
  /// braces are ordinary characters.
  ignore_file,
};

class Glob {
 public:
  static Result<Glob> compile(std::string_view pattern, GlobStyle style = GlobStyle::usual);

  /// Whether it matches the whole text, which must be UTF-8. Takes linear time whatever the pattern.
  bool matches(std::string_view text) const;

 private:
  explicit Glob(std::shared_ptr<const re2::RE2> expression) : expression_(std::move(expression)) {}
  std::shared_ptr<const re2::RE2> expression_;
};

}  // namespace corvid
