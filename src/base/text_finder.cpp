#include "base/text_finder.h"

#include <re2/re2.h>

namespace corvid {
namespace {

std::string json_expression(std::string_view text) {
  // Two texts of one line may be read with a line feed between them.
  if (text.find('\n') != text.npos) return "\"";
  std::string expression;
  while (!text.empty()) {
    const size_t plain = std::min(
        text.size(),
        size_t(std::ranges::find_if(
                   text, [](unsigned char c) { return c < ' ' || c == '"' || c == '\\' || c == '/'; }) -
               text.begin()));
    expression += RE2::QuoteMeta({text.data(), plain});
    text.remove_prefix(plain);
    if (text.empty()) break;
    expression += R"(\\?.)";
    text.remove_prefix(1);
  }
  return expression;
}

}  // namespace

TextFinder::TextFinder(const Expression& expression) {
  RE2::Options options;
  options.set_case_sensitive(false);
  options.set_log_errors(false);
  options.set_max_mem(64 << 20);
  expression_ = std::make_shared<RE2>(expression.text, options);
}

TextFinder::TextFinder(std::string_view text)
    : TextFinder(Expression{RE2::QuoteMeta({text.data(), text.size()})}) {}

TextFinder TextFinder::for_json_lines(const std::vector<std::string>& texts) {
  std::string expression = R"(\\u)";
  for (const std::string& text : texts) expression += '|' + json_expression(text);
  return TextFinder(Expression{expression});
}

std::optional<TextRange> TextFinder::find(std::string_view text, size_t from) const {
  re2::StringPiece found;
  if (!expression_->Match({text.data(), text.size()}, from, text.size(), RE2::UNANCHORED, &found, 1))
    return std::nullopt;
  const auto begin = static_cast<size_t>(found.data() - text.data());
  return TextRange{begin, begin + found.size()};
}

}  // namespace corvid
