#include "base/text_finder.h"

#include <re2/re2.h>

namespace corvid {

TextFinder::TextFinder(std::string_view text) {
  RE2::Options options;
  options.set_literal(true);
  options.set_case_sensitive(false);
  options.set_log_errors(false);
  expression_ = std::make_shared<RE2>(re2::StringPiece(text.data(), text.size()), options);
}

std::optional<TextRange> TextFinder::find(std::string_view text) const {
  re2::StringPiece found;
  if (!expression_->Match({text.data(), text.size()}, 0, text.size(), RE2::UNANCHORED, &found, 1))
    return std::nullopt;
  const auto begin = static_cast<size_t>(found.data() - text.data());
  return TextRange{begin, begin + found.size()};
}

}  // namespace corvid
