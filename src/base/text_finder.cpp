#include "base/text_finder.h"

#include <re2/filtered_re2.h>
#include <re2/re2.h>

#include "base/text.h"

namespace corvid {
namespace {

/// Texts in lower case, one of which is in whatever the expression matches. Empty when none are known, or
/// too many to be of use.
std::vector<std::string> required_texts(const std::string& expression, const RE2::Options& options) {
  re2::FilteredRE2 filter(3);
  int id = 0;
  if (filter.Add(expression, options, &id) != RE2::NoError) return {};
  std::vector<std::string> texts;
  filter.Compile(&texts);
  if (texts.size() > 4) return {};
  // Some may be needed for every match: then one of these is enough.
  std::string longest;
  for (size_t i = 0; i < texts.size(); ++i) {
    std::vector<int> others, matching;
    for (size_t j = 0; j < texts.size(); ++j)
      if (j != i) others.push_back(static_cast<int>(j));
    filter.AllPotentials(others, &matching);
    if (matching.empty() && texts[i].size() > longest.size()) longest = texts[i];
  }
  return longest.empty() ? texts : std::vector{longest};
}

std::optional<TextRange> find_with(const RE2& expression, std::string_view text, size_t from, size_t to) {
  re2::StringPiece found;
  if (!expression.Match({text.data(), text.size()}, from, to, RE2::UNANCHORED, &found, 1))
    return std::nullopt;
  const auto begin = static_cast<size_t>(found.data() - text.data());
  return TextRange{begin, begin + found.size()};
}

/// An expression in terms of all languages, where the library thinks of English only.
struct Translated {
  std::string expression;
  /// It has word boundaries that the library might not see, and says nothing of them.
  bool lost_boundaries = false;
};

bool is_ascii_word_char(char c) {
  return c == '_' || (static_cast<unsigned char>(c) < 0x80 && std::isalnum(static_cast<unsigned char>(c)));
}

Translated translate_word_chars(std::string_view pattern) {
  Translated result;
  bool in_class = false, after_plain_char = false;
  for (size_t at = 0; at < pattern.size(); ++at) {
    const char c = pattern[at], next = at + 1 < pattern.size() ? pattern[at + 1] : '\0';
    const bool was_plain = std::exchange(after_plain_char, !in_class && is_ascii_word_char(c));
    if (c == '[') in_class = true;
    if (c == ']') in_class = false;
    if (c != '\\' || next == '\0') {
      result.expression += c;
      continue;
    }
    after_plain_char = false;
    const std::string_view escape = pattern.substr(at++, 2);
    // Next to an English letter the library sees every boundary that there is.
    const bool seen = was_plain || (at + 1 < pattern.size() && is_ascii_word_char(pattern[at + 1]));
    if (next == 'w')
      result.expression += in_class ? R"(\p{L}\p{M}\p{N}_)" : R"([\p{L}\p{M}\p{N}_])";
    else if (next == 'W' && !in_class)
      result.expression += R"([^\p{L}\p{M}\p{N}_])";
    else if (!in_class && (next == 'B' || (next == 'b' && !seen)))
      result.lost_boundaries = true;
    else
      result.expression += escape;
  }
  return result;
}

}  // namespace

TextFinder::TextFinder(std::string_view text) {
  RE2::Options options;
  options.set_log_errors(false);
  options.set_literal(true);
  options.set_case_sensitive(false);
  expression_ = std::make_shared<RE2>(re2::StringPiece(text.data(), text.size()), options);
}

Result<TextFinder> TextFinder::for_lines(std::string_view pattern, const LinePatternOptions& line_options) {
  if (!is_utf8(pattern)) return fail(ErrorKind::invalid, "invalid UTF-8");
  const Translated translated = line_options.literal
                                    ? Translated{RE2::QuoteMeta({pattern.data(), pattern.size()})}
                                    : translate_word_chars(pattern);
  const std::string& expression = translated.expression;
  RE2::Options options;
  options.set_log_errors(false);
  options.set_case_sensitive(!line_options.ignore_case);
  options.set_never_nl(true);

  // Most expressions may run over many lines at once. In these the ends of the text stand for those of a
  // line, or they match single bytes, line feeds included.
  static const RE2 sees_text_ends(R"(\\[AzC]|\(\?[A-Za-z]*-?[A-Za-z]*m)");
  const bool one_by_one = translated.lost_boundaries || RE2::PartialMatch(expression, sees_text_ends);
  auto compiled = std::make_shared<const RE2>((one_by_one ? "" : "(?m)") + expression, options);
  // The error quotes the expression, which should be the one that was asked for.
  if (!compiled->ok()) return fail(ErrorKind::invalid, "{}", RE2(std::string(pattern), options).error());
  TextFinder finder(std::move(compiled));
  finder.one_by_one_ = one_by_one;
  if (translated.lost_boundaries)
    finder.judge_ = TRY(Pattern::compile((line_options.ignore_case ? "(?i)" : "") + std::string(pattern),
                                         WordChars::any_language));
  if (one_by_one) return finder;

  const auto required = required_texts(expression, options);
  // An expression that begins with its only text finds it as fast itself.
  if (required.size() == 1 && to_lower(expression).starts_with(required[0])) return finder;
  for (const std::string& text : required) finder.required_.push_back(TextFinder(text).expression_);
  return finder;
}

bool TextFinder::may_find(std::string_view text) const {
  const re2::StringPiece piece(text.data(), text.size());
  return required_.empty() ||
         std::ranges::any_of(required_, [&](const auto& part) { return RE2::PartialMatch(piece, *part); });
}

std::optional<TextRange> TextFinder::find(std::string_view text, size_t from) const {
  if (!one_by_one_) return find_with(*expression_, text, from, text.size());
  for (size_t end = 0; from <= text.size(); from = end + 1) {
    end = std::min(text.find('\n', from), text.size());
    const auto found = find_with(*expression_, text.substr(from, end - from), 0, end - from);
    if (found && (!judge_ || judge_->matches(text.substr(from, end - from))))
      return TextRange{from + found->begin, from + found->end};
  }
  return std::nullopt;
}

}  // namespace corvid
