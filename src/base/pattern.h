// Regular expressions that come from outside, in the form that JavaScript has for them.
#pragma once

#include <memory>
#include <string_view>

#include "base/result.h"

struct pcre2_real_code_8;

namespace corvid {

enum class WordChars : uint8_t { ascii, any_language };  // what \w and \b go by

class Pattern {
 public:
  static Result<Pattern> compile(std::string_view expression, WordChars word_chars = WordChars::ascii);

  /// Whether it matches anywhere in the text. One that needs too many attempts to tell doesn't.
  bool matches(std::string_view text) const;

 private:
  explicit Pattern(std::shared_ptr<const pcre2_real_code_8> code) : code_(std::move(code)) {}
  std::shared_ptr<const pcre2_real_code_8> code_;
};

}  // namespace corvid
